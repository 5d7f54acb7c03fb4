#pragma once

#include "shell/app.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace velith::shell {

struct FileFilter {
    std::string name;
    std::vector<std::string> extensions; // without the point; "*" for all files
};

struct FileChoice {
    enum class Kind : std::uint8_t { open, open_folder, save };

    Kind kind = Kind::open;
    bool multiple = false;
    std::string title;
    std::filesystem::path start; // a folder, or for a file to save its whole path
    std::vector<FileFilter> filters;
};

struct Question {
    enum class Kind : std::uint8_t { info, warning, error };

    Kind kind = Kind::info;
    std::string title;
    std::string message;
    std::vector<std::string> buttons;            // the first one is what closing the dialog means
    std::optional<std::size_t> preselected = {}; // otherwise the last one is
};

// For a program that ends instead of starting: it has no windows and no main loop yet. Without a desktop only
// the terminal is told.
void tell_before_start(const Question& reason);

// The desktop's own dialogs, in front of the window that asks. Both wait for the user, so they are for
// threads that may wait.
class Dialogs {
  public:
    explicit Dialogs(App app) : app_(std::move(app)) {}

    // No path when the user cancels.
    std::vector<std::filesystem::path> choose_files(const FileChoice& choice, const Window* parent = nullptr);
    // Returns the index of the button that the user pressed.
    std::size_t ask(const Question& question, const Window* parent = nullptr);

  private:
    App app_;
};

} // namespace velith::shell
