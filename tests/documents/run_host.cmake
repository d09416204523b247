# Creates the file that the program in the README reads, runs the program, and checks the results.
file(WRITE castle.obj "g keep\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")
file(REMOVE castle.dae)
execute_process(COMMAND ${EMULATOR} ${HOST} RESULT_VARIABLE result OUTPUT_VARIABLE output)
if(result OR NOT output MATCHES "keep" OR NOT EXISTS castle.dae)
    message(FATAL_ERROR "The program in the README returns ${result} and prints:\n${output}")
endif()
