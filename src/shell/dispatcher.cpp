#include "shell/dispatcher.h"

#include "utils/tasks.h"

namespace velith::shell {

void Dispatcher::dispatch(Invocation call) {
    if (auto allowed = access_.check(call.command, {call.window.label(), call.is_local}); !allowed)
        return call.answer(Answer::failure(allowed.error()));
    const Command* command = commands_.find(call.command);
    if (!command) {
        auto name = call.command.substr(call.command.find('|') + 1);
        return call.answer(Answer::failure("Command " + name + " not found"));
    }
    if (command->mode == Mode::in_place)
        run(*command, std::move(call));
    else
        tasks::spawn([this, command, call = std::move(call)] mutable { run(*command, std::move(call)); });
}

void Dispatcher::run(const Command& command, Invocation call) {
    call.answer(commands_.run(command, call.command, app_, call.window, call.arguments.view()));
}

} // namespace velith::shell
