# Writes the checked out revision as a string literal; without git it is all zeros.
cmake_minimum_required(VERSION 3.25)
execute_process(COMMAND git rev-parse HEAD WORKING_DIRECTORY ${SOURCE}
  OUTPUT_VARIABLE revision OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT revision MATCHES "^[0-9a-f]+$")
  string(REPEAT "0" 40 revision)
endif()
file(CONFIGURE OUTPUT ${OUTPUT} CONTENT "\"@revision@\"\n" @ONLY)
