# Gives the README's host the file that it opens.
file(WRITE castle.obj "g keep\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")
file(REMOVE castle.dae)
execute_process(COMMAND ${HOST} RESULT_VARIABLE result OUTPUT_VARIABLE output)
if(result OR NOT output MATCHES "keep" OR NOT EXISTS castle.dae)
    message(FATAL_ERROR "The host in the README answers ${result} and prints:\n${output}")
endif()
