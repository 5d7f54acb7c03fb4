// first_pixels COLOUR COMMAND…: prints the milliseconds until the middle of the screen has the colour of its
// page, and the megabytes that all its processes take two seconds later.
#include "support/screen_colour.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

using Clock = std::chrono::steady_clock;

// Pss splits a shared page among the processes that use it, so the sum over several doesn't count
// it twice. A process that has gone counts as 0.
static double own_megabytes(const std::string& process) {
    std::ifstream file("/proc/" + process + "/smaps_rollup");
    for (std::string word; file >> word;)
        if (double kilobytes; word == "Pss:" && file >> kilobytes)
            return kilobytes / 1024;
    return 0;
}

// Adds the process and, by recursion, all below it. The fourth field of a stat file is the parent;
// entries without a readable one are passed over.
static double megabytes(const std::string& process) {
    double sum = own_megabytes(process);
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        std::ifstream file(entry.path() / "stat");
        std::string number, name, state, parent;
        if (file >> number >> name >> state >> parent && parent == process)
            sum += megabytes(number);
    }
    return sum;
}

int main(int, char** arguments) {
    Display* display = XOpenDisplay(nullptr);
    const auto wanted = std::strtoul(arguments[1], nullptr, 16);
    // Taken before the fork, so that starting the program counts.
    const auto start = Clock::now();
    const pid_t process = fork();
    if (process == 0) {
        // The program's own output is thrown away, which leaves stdout to the figures.
        if (std::freopen("/dev/null", "w", stdout))
            execv(arguments[2], arguments + 2);
        _exit(127);
    }
    while (screen_colour(display, 640, 300) != wanted) {
        if (Clock::now() - start > std::chrono::seconds(30)) {
            std::printf("the screen never had the colour %s\n", arguments[1]);
            kill(process, SIGTERM);
            return 1;
        }
        // Looks about once a millisecond, which limits how exact the time can be.
        usleep(1000);
    }
    const std::chrono::duration<double, std::milli> time = Clock::now() - start;
    // The time is already taken, so this pause goes just into the memory figure.
    sleep(2);
    std::printf("%.0f %.1f\n", time.count(), megabytes(std::to_string(process)));
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
}
