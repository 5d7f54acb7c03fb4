#include "shell/commands.h"

#include "shell/command_table.h"
#include "utils/fatal.h"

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
    Arguments arguments(name, text);
    try {
        return command.body({app, window, arguments, command.keys});
    } catch (const std::exception& error) {
        return Answer::failure(std::string("An internal error occurred: ") + error.what());
    }
}

void Commands::insert(std::string name, Command command) {
    const CommandRow* row = command_row(name);
    if (!row)
        fatal("no row in the command table for " + name);
    std::vector<std::string> keys;
    for (const auto& key : row->keys)
        keys.push_back(key.name);
    insert(std::move(name), std::move(command), keys);
}

void Commands::insert(std::string name, Command command, const std::vector<std::string>& keys) {
    if (keys.size() != command.key_count)
        fatal("the parameters of " + name + " don't match its keys");
    for (std::size_t i = 0; i < keys.size(); ++i)
        command.keys[i].name = keys[i];
    if (!commands_.emplace(name, std::move(command)).second)
        fatal("registered twice: " + name);
}

} // namespace velith::shell
