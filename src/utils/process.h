#pragma once

#include "error/io_error.h"
#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

// Other programs, started without a shell.
namespace velith {

// Sets a variable for this process and those of its pages, unless it has one of that name. Other programs
// don't get it. Not while other threads run.
void set_own_variable(const std::string& name, const std::string& value);
const std::vector<std::string>& own_variables();

// As this process got it, in the form that the system takes: without the variables above, and with a null at
// the end.
std::vector<char*> given_environment();

struct ProcessStart {
    struct Outputs {
        int output;
        int errors;
    };

    std::vector<std::string> words;    // the program first; a bare name is looked up in PATH
    std::filesystem::path folder = {}; // where it runs, if not in ours
    std::string without_variable = {}; // of our environment
    // With these it reads /dev/null. Otherwise it has our input and outputs.
    std::optional<Outputs> outputs = {};
};

// The program gets no other descriptor of ours, and none of our handling or blocking of signals.
Result<pid_t, IoError> start_process(const ProcessStart& start);

// Its status as waitpid has it. Never wait for any child instead: GLib reaps its own.
Result<int, IoError> wait_for_process(pid_t process);

// Without waiting, and without taking its status away.
bool has_process_ended(pid_t process);

} // namespace velith
