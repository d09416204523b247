include("${CMAKE_CURRENT_LIST_DIR}/zemfilesdkTargets.cmake")
