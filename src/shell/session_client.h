#pragma once

#include <functional>

namespace velith::shell {

struct Program;

// Has a log-out or a shutdown wait for the person's word while a window holds unsaved work, on desktops whose
// session manager asks each program instead of taking a LogoutInhibitor: KDE's and Xfce's do so, with the
// protocol XSMP. When the manager wants the program to end, `end` runs. Doesn't wait for the manager.
void join_session(Program& program, std::function<void()> end);

} // namespace velith::shell
