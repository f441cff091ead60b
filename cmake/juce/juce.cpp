// The modules are added to this target by CMake.
