// What isn't a leak of ours, for test programs that look for leaks.

// The system's loader keeps its list of the libraries that OpenGL brings. It is named by its file: its
// functions have names only where debug symbols are installed.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:ld-linux\n";
}
