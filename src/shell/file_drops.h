#pragma once

#include "shell/app.h"

#include <gtk/gtk.h>

namespace velith::shell {

// The paths of those addresses in a list that are files of this computer.
std::vector<std::string> local_paths(gchar** addresses);

// Files that are dragged onto a window from the desktop: the page alone would never learn their paths.
class FileDrops {
  public:
    FileDrops(App app, std::string label, GtkWidget* view);
    FileDrops(const FileDrops&) = delete;

  private:
    void move(int x, int y);
    void receive(GtkSelectionData* data);
    void drop(int x, int y);
    void leave();

    App app_;
    std::string label_;
    GtkWidget* view_;
    std::vector<std::string> paths_; // of the drag that is over the window
    Position place_;
    std::shared_ptr<bool> leaving_ = std::make_shared<bool>(false);
};

} // namespace velith::shell
