// An SSH server for as long as standard input is open. Prints its port and the file of its user's key.
#include "support/ssh_server.h"

#include <cstdio>

int main() {
    const velith::support::SshServer server;
    std::printf("%d %s\n", server.port(), server.key_file().c_str());
    std::fflush(stdout);
    while (std::getchar() != EOF)
        ;
}
