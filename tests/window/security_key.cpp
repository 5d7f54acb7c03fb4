// A software security key at the given socket, for as long as standard input is open. Each line there is an
// order, and is answered with the tries that its PIN has left and the touches that it has had.
#include "support/software_key.h"

#include <iostream>

using namespace velith::support;

int main(int, char** arguments) {
    SoftwareKey key(arguments[1]);
    for (std::string order; std::getline(std::cin, order);) {
        if (order == "wait for touches")
            key.end_waits_with(SoftwareKey::not_yet);
        else if (order == "touch")
            key.end_waits_with(0);
        else if (order == "pull out")
            key.pull_out();
        else if (order == "plug in")
            key.plug_in();
        key.with([&](Authenticator& state) {
            if (order == "drop Ed25519")
                state.has_ed25519 = false;
            else if (order == "drop the PIN")
                state.pin.reset();
            std::cout << state.retries << ' ' << state.touches << std::endl;
        });
    }
}
