/*
 * Checks a page's call against the access rules, looks up its command and runs it as the command's
 * mode says: at once, in a task of its own, or in a queue that one task at a time works off.
 */
#include "shell/dispatcher.h"

#include "utils/tasks.h"

namespace velith::shell {

void Dispatcher::dispatch(Invocation call) {
    if (auto allowed = access_.check(call.command, {call.window.label(), call.is_local}); !allowed)
        return call.answer(Answer::failure(allowed.error()));
    const Command* command = commands_.find(call.command);
    if (!command) {
        // Without a '|' find gives npos, and npos + 1 is 0, so the whole name stays.
        auto name = call.command.substr(call.command.find('|') + 1);
        return call.answer(Answer::failure("Command " + name + " not found"));
    }
    if (command->mode == Mode::in_place)
        return run(*command, std::move(call));
    auto work = [this, command, call = std::move(call)] mutable { run(*command, std::move(call)); };
    if (command->mode == Mode::in_order)
        run_in_order(std::move(work));
    else
        tasks::spawn(std::move(work));
}

void Dispatcher::run_in_order(std::move_only_function<void()> call) {
    auto queue = queue_->lock();
    queue->calls.push_back(std::move(call));
    if (std::exchange(queue->is_running, true))
        return;
    tasks::spawn([shared = queue_] {
        for (;;) {
            auto queue = shared->lock();
            // The flag falls under the same lock that finds the queue empty, so a call pushed
            // later sees it and starts a new task.
            queue->is_running = !queue->calls.empty();
            if (!queue->is_running)
                return;
            auto next = std::move(queue->calls.front());
            queue->calls.pop_front();
            // Given back before the call runs, so that others can be queued meanwhile.
            queue.unlock();
            next();
        }
    });
}

void Dispatcher::run(const Command& command, Invocation call) {
    call.answer(commands_.run(command, call.command, app_, call.window, call.arguments.view()));
}

} // namespace velith::shell
