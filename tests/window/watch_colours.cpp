// watch_colours X Y: prints the colour of the screen at that place, and every other one that it takes.
#include "support/screen_colour.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

int main(int, char** arguments) {
    Display* display = XOpenDisplay(nullptr);
    for (unsigned long last = -1;; usleep(1000)) {
        const auto colour = screen_colour(display, std::atoi(arguments[1]), std::atoi(arguments[2]));
        if (colour == last)
            continue;
        std::printf("%06lx\n", last = colour);
        std::fflush(stdout);
    }
}
