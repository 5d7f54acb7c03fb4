#pragma once

#include <chrono>
#include <optional>
#include <string_view>

namespace velith::shell {

class App;

// Secrets on the clipboard. They can be pasted for a while, and no longer once the vault is locked or the
// program has ended. What somebody has copied since then stays. For the main thread, except where said.

// Without a lifetime it stays until it is forgotten. False when the clipboard can't be had.
bool copy_secret(std::string_view text, std::optional<std::chrono::milliseconds> lifetime);

// For any thread. What is selected in velith's own windows is forgotten, too: it is pasted by the middle
// button.
void forget_copied_secrets(const App& app);

// Takes the selected text back if it is still this one.
void forget_selection(std::string_view text);

// Some desktops keep a copy of the clipboard, and bring it back when the program ends that owned it. This has
// them drop a secret, which takes a moment.
void take_secrets_from_desktop();

// Under Wayland they drop it only for a program that has the keyboard. So one that is forgotten is replaced
// by nothing as soon as a window gets that, and any other one before the last window goes.
void replace_forgotten_secret();
void replace_secret();

} // namespace velith::shell
