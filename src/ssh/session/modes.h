#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace velith::ssh {

// The modes to which a program's output has switched its terminal, such as full screen or the marks around
// pastes.
class TerminalModes {
  public:
    // Goes on where the last output ended, also in the middle of a sequence.
    void read(std::string_view output);

    // Switches a new terminal to the same, and begins what the next output completes.
    std::string text() const;

  private:
    struct Kept {
        std::string mode;
        std::string sequence;
    };

    void note(std::string_view sequence);
    void keep(std::string_view mode, std::string sequence);

    std::vector<Kept> sequences_; // those changed last at the end, as some switch others off
    std::string open_;            // a sequence that has yet to end
};

} // namespace velith::ssh
