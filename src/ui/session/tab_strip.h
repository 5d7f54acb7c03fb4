#pragma once

#include "ui/session/types.h"

#include <cstddef>
#include <optional>
#include <string>

// A window's tabs in their order, and which of them it shows.
namespace velith::ui::session {

bool lists(const Window& window, const std::string& tab_id);
// The place of a tab that the window lists.
std::size_t position_in(const Window& window, const std::string& tab_id);
// Inserts the tab at the end when there is no index or it is past the end.
void insert_into(Window& window, const std::string& tab_id, std::optional<std::size_t> index);
// True when the window had to choose another active tab.
bool remove_from(Window& window, const std::string& tab_id);

} // namespace velith::ui::session
