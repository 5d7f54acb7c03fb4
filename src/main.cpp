/*
 * Starts the program and leaves all work to velith::lib::run.
 */
#include "lib/run.h"

int main(int count, char** arguments) {
    velith::lib::run(count, arguments);
}
