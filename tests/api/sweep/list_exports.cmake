# Writes EXPORT(name, "parameters") to OUTPUT for every function that HEADER declares.
execute_process(COMMAND ${COMPILER} -E -P -x c ${HEADER} OUTPUT_VARIABLE text COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE "[ \n]+" " " text "${text}")
string(REGEX REPLACE "\\[[^]]*\\]" "" text "${text}")
string(REGEX MATCHALL " ORVA_[A-Z0-9_]+\\([^)]*\\)" declarations "${text}")
list(TRANSFORM declarations REPLACE " (ORVA_[A-Z0-9_]+)\\( ?(.*)\\)" "EXPORT(\\1, \"\\2\")\n")
file(WRITE ${OUTPUT} ${declarations})
