// Prints what frontend/src/bridge/commands.gen.ts has to say.
#include "lib/commands.h"
#include "page_types.h"

#include <iostream>

int main() {
    velith::shell::Commands commands;
    velith::lib::register_commands(commands);
    std::cout << velith::shell::page_types(commands);
}
