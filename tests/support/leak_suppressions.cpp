// Settings of the sanitizers' search for leaks.

// The system's loader never frees its list of the libraries that OpenGL loads. It is named by its file, as
// its functions only have names where debug symbols are installed.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:ld-linux\n";
}

// The sanitizer guesses where a library's thread-local variables begin. Depending on their place in memory,
// the guess can be wrong, and the search for leaks crashes. This option makes it ignore them.
extern "C" const char* __asan_default_options() {
    return "intercept_tls_get_addr=0";
}
