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

// Sets an environment variable for this process and those of its pages, unless it has one of that name. Other
// programs that it starts don't get the variable. Call it before other threads run.
void set_own_variable(const std::string& name, const std::string& value);
const std::vector<std::string>& own_variables();

// The environment as this process got it, without the variables above. It is in the form that the system
// takes, with a null at the end.
std::vector<char*> given_environment();

struct ProcessStart {
    struct Outputs {
        int output;
        int errors;
    };

    std::vector<std::string> words;    // the program first; a bare name is looked up in PATH
    std::filesystem::path folder = {}; // where it runs, if not in ours
    std::string without_variable = {}; // a variable of ours that the program doesn't get
    // With these the program reads its input from /dev/null. Without them it has our input and outputs.
    std::optional<Outputs> outputs = {};
};

// The program gets no other descriptor of ours, and none of our handling or blocking of signals.
Result<pid_t, IoError> start_process(const ProcessStart& start);

// Gives the status as waitpid does. Never wait for just any child: GLib waits for its own, and would miss
// their end.
Result<int, IoError> wait_for_process(pid_t process);

// Doesn't wait, and leaves the status for wait_for_process.
bool has_process_ended(pid_t process);

} // namespace velith
