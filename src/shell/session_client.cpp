#include "shell/session_client.h"

#include "shell/dialogs.h"
#include "shell/logout_inhibitor.h"
#include "shell/main_loop.h"
#include "shell/program.h"
#include "utils/log.h"
#include "utils/tasks.h"

#include <X11/SM/SMlib.h>
#include <algorithm>
#include <cstdlib>
#include <glib-unix.h>
#include <utility>

namespace velith::shell {

namespace {

struct Session {
    Program& program;
    std::function<void()> end;
    SmcConn manager = nullptr; // none before it has answered, and after it has gone
    bool waits_to_ask = false; // only one program at a time may ask the person
};

Session& session_in(SmPointer data) {
    return *static_cast<Session*>(data);
}

void answer(Session& session, bool cancel) {
    if (!session.manager)
        return;
    SmcInteractDone(session.manager, cancel);
    SmcSaveYourselfDone(session.manager, True);
}

void ask(SmcConn, SmPointer data) {
    auto& session = session_in(data);
    session.waits_to_ask = false;
    std::string losses;
    PageWindow* front = nullptr;
    for (const auto& window : session.program.windows)
        if (window->losses()) {
            losses += (front ? "\n" : "") + *window->losses();
            front = window.get();
        }
    if (!front) { // saved while another program asked
        answer(session, false);
        return;
    }
    front->focus();
    tasks::spawn([&session, losses, window = Window(front->link())] {
        const auto button = session.program.app.dialogs().ask({.kind = Question::Kind::warning,
                                                               .title = "Log out without saving?",
                                                               .message = losses,
                                                               .buttons = {"Stay logged in", "Log out"},
                                                               .preselected = 0},
                                                              &window);
        post_to_main([&session, button] { answer(session, button == 0); });
    });
}

void save(SmcConn manager, SmPointer data, int, Bool is_end, int interaction, Bool) {
    auto& session = session_in(data);
    session.waits_to_ask =
        is_end && interaction == SmInteractStyleAny &&
        std::ranges::any_of(session.program.windows,
                            [](const auto& window) { return window->losses().has_value(); }) &&
        SmcInteractRequest(manager, SmDialogNormal, ask, data);
    if (!session.waits_to_ask)
        SmcSaveYourselfDone(manager, True);
}

// Somebody has answered another program's question so that nobody is logged out.
void call_off(SmcConn manager, SmPointer data) {
    if (std::exchange(session_in(data).waits_to_ask, false))
        SmcSaveYourselfDone(manager, True);
}

SmcConn open_connection(Session& session) {
    SmcCallbacks callbacks{
        .save_yourself = {save, &session},
        .die = {[](SmcConn, SmPointer data) { session_in(data).end(); }, &session},
        .save_complete = {[](SmcConn, SmPointer) {}, &session},
        .shutdown_cancelled = {call_off, &session},
    };
    char* id = nullptr;
    char failure[256] = "";
    const auto manager = SmcOpenConnection(nullptr, nullptr, SmProtoMajor, SmProtoMinor,
                                           SmcSaveYourselfProcMask | SmcDieProcMask |
                                               SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask,
                                           &callbacks, nullptr, &id, sizeof failure, failure);
    std::free(id);
    if (!manager)
        log::warn("[Shell] Can't hold back a log-out: {}", failure);
    return manager;
}

void introduce(SmcConn manager) {
    char name[] = "velith";
    char never = SmRestartNever; // not even at the next log-in
    char program[] = SmProgram, text[] = SmARRAY8, restart[] = SmRestartStyleHint, number[] = SmCARD8;
    SmPropValue values[] = {{sizeof name - 1, name}, {1, &never}};
    SmProp properties[] = {{program, text, 1, &values[0]}, {restart, number, 1, &values[1]}};
    SmProp* all[] = {&properties[0], &properties[1]};
    SmcSetProperties(manager, 2, all);
}

gboolean take_message(int, GIOCondition, gpointer data) {
    auto& session = session_in(data);
    const auto status = IceProcessMessages(SmcGetIceConnection(session.manager), nullptr, nullptr);
    if (status == IceProcessMessagesSuccess)
        return G_SOURCE_CONTINUE;
    if (status == IceProcessMessagesIOError)
        SmcCloseConnection(session.manager, 0, nullptr);
    session.manager = nullptr;
    return G_SOURCE_REMOVE;
}

} // namespace

void join_session(Program& program, std::function<void()> end) {
    if (!std::getenv("SESSION_MANAGER"))
        return;
    // By default the libraries end the whole program when the manager goes or sends what they can't read.
    IceSetIOErrorHandler([](IceConn) {});
    IceSetErrorHandler([](IceConn, Bool, int, unsigned long, int, int, IcePointer) {});
    SmcSetErrorHandler([](SmcConn, Bool, int, unsigned long, int, int, SmPointer) {});
    static Session session{program, std::move(end)};
    tasks::spawn([] {
        if (takes_inhibitors()) // and asks by itself
            return;
        if (const auto manager = open_connection(session)) {
            introduce(manager);
            post_to_main([manager] {
                session.manager = manager;
                g_unix_fd_add(IceConnectionNumber(SmcGetIceConnection(manager)),
                              static_cast<GIOCondition>(G_IO_IN | G_IO_HUP | G_IO_ERR), take_message,
                              &session);
            });
        }
    });
}

} // namespace velith::shell
