// The one source of the targets that precompile headers: CMake makes no target without one.
