// How test programs look for leaks.

// The system's loader keeps its list of the libraries that OpenGL brings. It is named by its file: its
// functions have names only where debug symbols are installed.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:ld-linux\n";
}

// The sanitizer guesses where the variables that a library keeps for each thread begin. Depending on where
// they happen to lie the guess is wrong, and the search for leaks crashes: don't let it follow them.
extern "C" const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
