#pragma once

#include <filesystem>
#include <map>
#include <string>

namespace velith::shell {

// Where a window stood and how large it was, in logical pixels, when it was neither maximised nor full
// screen.
struct WindowPlace {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    bool isMaximised = false;
    bool isFullscreen = false;
};

// The places of windows from run to run, by label. For the main thread only.
class SavedWindows {
  public:
    static constexpr const char* file_name = ".window-state.json";

    explicit SavedWindows(const std::filesystem::path& folder);

    const WindowPlace* find(const std::string& label) const;

    void remember(const std::string& label, const WindowPlace& place) { places_[label] = place; }

    void save() const;

  private:
    std::filesystem::path file_;
    std::map<std::string, WindowPlace> places_;
};

} // namespace velith::shell
