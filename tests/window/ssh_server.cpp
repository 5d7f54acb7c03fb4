// An SSH server for as long as standard input is open, with the lines of its configuration that it is given.
// Prints its port and the file of its user's key.
#include "support/ssh_server.h"

#include <cstdio>

int main(int count, char** arguments) {
    const velith::support::SshServer server(count > 1 ? arguments[1] : "");
    std::printf("%d %s\n", server.port(), server.key_file().c_str());
    std::fflush(stdout);
    while (std::getchar() != EOF)
        ;
}
