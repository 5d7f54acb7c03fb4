// What the sanitizers' run-time libraries ask every program for when it starts.

extern "C" {

const char* __lsan_default_suppressions(); // NOLINT(bugprone-reserved-identifier)
const char* __lsan_default_options();      // NOLINT(bugprone-reserved-identifier)
const char* __tsan_default_options();      // NOLINT(bugprone-reserved-identifier)
const char* __ubsan_default_options();     // NOLINT(bugprone-reserved-identifier)

const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\n"
           "leak:libGLX_mesa\n"
           "leak:libjavascriptcoregtk\n"
           "leak:ssh_buffer_new\n"; // one for each key that a login tries
}

const char* __lsan_default_options() {
    return "print_suppressions=0";
}

const char* __tsan_default_options() {
    return "halt_on_error=1"; // what goes on after a race can wait for ever
}

const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}
}
