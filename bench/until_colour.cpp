// until_colour X Y COLOUR COMMAND…: runs the command, and prints the milliseconds until that place of the
// screen has the colour.
#include "support/screen_colour.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

int main(int, char** arguments) {
    using Clock = std::chrono::steady_clock;
    Display* display = XOpenDisplay(nullptr);
    const int x = std::atoi(arguments[1]), y = std::atoi(arguments[2]);
    const auto wanted = std::strtoul(arguments[3], nullptr, 16);
    if (screen_colour(display, x, y) == wanted) {
        std::printf("the screen has the colour %s already\n", arguments[3]);
        return 1;
    }
    const auto start = Clock::now();
    if (fork() == 0) {
        execvp(arguments[4], arguments + 4);
        _exit(127);
    }
    while (screen_colour(display, x, y) != wanted) {
        if (Clock::now() - start > std::chrono::seconds(60)) {
            std::printf("the screen never had the colour %s\n", arguments[3]);
            return 1;
        }
        usleep(1000);
    }
    std::printf("%.0f\n", std::chrono::duration<double, std::milli>(Clock::now() - start).count());
}
