# Writes FILE, a source that names the commit in FOLDER, if it isn't there or names another one. A "+" stands behind a commit that has been
# changed since. Without git, or in a copy without its records, the text is empty.
cmake_minimum_required (VERSION 3.25)

set (commit "")
if (EXISTS ${FOLDER}/.git)
    execute_process (COMMAND git --no-optional-locks describe --always --abbrev=12 --exclude=* --dirty=+
                     WORKING_DIRECTORY ${FOLDER} OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
endif()
file (CONFIGURE OUTPUT ${FILE} CONTENT "extern const char* const ProgramCommit;\nconst char* const ProgramCommit = \"@commit@\";\n" @ONLY)
