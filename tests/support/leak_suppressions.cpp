// What isn't a leak of ours, for test programs that look for leaks.

// The system's loader keeps its list of the libraries that OpenGL brings.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:add_to_global_resize\n";
}
