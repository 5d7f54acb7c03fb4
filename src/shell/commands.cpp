#include "shell/commands.h"

#include "error/app_error.h"
#include "shell/command_table.h"
#include "utils/fatal.h"
#include "utils/log.h"

#include <exception>

namespace velith::shell {

Answer Answer::failure(std::string_view error) {
    Answer answer;
    json::write_text(answer.text, error);
    return answer;
}

Arguments::Arguments(std::string_view command, std::string_view text) : command_(command) {
    json::Reader reader(text);
    if (reader.next() != json::Reader::Kind::object) {
        if (!reader.skip() || !reader.finish())
            malformed_ = reader.take_error();
        return;
    }
    reader.begin_object();
    for (std::string key; reader.next_member(key);) {
        std::string_view value;
        if (reader.skip(&value))
            members_.emplace_back(key, value);
    }
    if (!reader.finish())
        malformed_ = reader.take_error();
}

std::string Arguments::refuse(const Key& key, std::string_view reason) const {
    return "invalid args `" + key.name + "` for command `" + std::string(command_) +
           "`: " + std::string(reason);
}

Result<std::optional<std::string_view>, std::string> Arguments::find(const Key& key) const {
    if (!malformed_.empty())
        return Fail(refuse(key, malformed_));
    std::optional<std::string_view> found;
    for (const auto& [name, text] : members_) {
        if (name != key.name)
            continue;
        if (found)
            return Fail(refuse(key, "duplicate field `" + key.name + "`"));
        found = text;
    }
    return found;
}

const Command* Commands::find(std::string_view name) const {
    auto found = commands_.find(name);
    return found == commands_.end() ? nullptr : &found->second;
}

Answer Commands::run(const Command& command, std::string_view name, App& app, Window& window,
                     std::string_view text) const {
    try {
        Arguments arguments(name, text);
        return command.body({app, window, arguments, command.keys});
    } catch (const std::exception& error) {
        auto internal = AppError::Internal(error.what());
        log::error("[Commands] {} failed: {}", name, internal.display());
        return Answer::failure(internal.user_message());
    }
}

void Commands::declare_byte_event(std::string name) {
    events_.emplace(std::move(name), [] -> const json::Type& {
        static const json::Type type{json::Type::Kind::bytes};
        return type;
    });
}

void Commands::insert(std::string name, Command command) {
    const CommandRow* row = command_row(name);
    if (!row)
        fatal("no row in the command table for " + name);
    std::vector<std::string> keys;
    for (const auto& key : row->keys)
        keys.push_back(key.name);
    insert(name, std::move(command), keys, row->is_synchronous ? Mode::in_place : Mode::task);
    if (find(name)->keys != row->keys)
        fatal("the optional parameters of " + name + " aren't those of its row");
}

void Commands::insert(std::string name, Command command, const std::vector<std::string>& keys, Mode mode) {
    if (keys.size() != command.keys.size())
        fatal("the parameters of " + name + " don't match its keys");
    for (std::size_t i = 0; i < keys.size(); ++i)
        command.keys[i].name = keys[i];
    command.mode = mode;
    if (!commands_.emplace(name, std::move(command)).second)
        fatal("registered twice: " + name);
}

} // namespace velith::shell
