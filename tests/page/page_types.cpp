/*
 * Writes TypeScript declarations for the commands and events it is given. It works in two passes:
 * the first walks all argument, answer and event types and notes each record with the way it goes,
 * the second writes the text. The order matters, because a record's name depends on whether the
 * first pass met it in both directions. Two different records that would get the same name end the
 * program through fatal.
 */
#include "page_types.h"

#include "shell/command_table.h"
#include "utils/fatal.h"

#include <algorithm>
#include <fmt/core.h>
#include <map>
#include <set>

namespace velith::shell {
namespace {

using json::Type;
using Kind = Type::Kind;

// What a page passes may leave out more than what it gets: a record that goes both ways has two declarations.
enum class Way { to_page, from_page };

// A member with a default may be missing from what the page passes, yet what the page gets always
// has it. An omitted one may be missing both ways.
bool may_be_left_out(const Type& type, Way way) {
    return type.kind == Kind::omitted ||
           (way == Way::from_page && (type.kind == Kind::nullable || type.kind == Kind::defaulted));
}

class Declarations {
  public:
    // Finds the records that a type leads to, and those among them that differ by the way they go.
    void find_records(const Type& type, Way way) {
        // The page passes a channel as an argument, but its messages travel to the page, so
        // everything below it changes direction.
        if (type.kind == Kind::channel)
            way = Way::to_page;
        // Stops at a record already met this way, which also ends the walk for records that
        // contain themselves. Records are told apart by address, so a type's function must return
        // the same object each time.
        if (type.kind == Kind::record && !records_[way == Way::to_page].insert(&type).second)
            return;
        for (auto part : type.parts)
            find_records(part(), way);
        for (const auto& member : type.members)
            find_records(member.type(), way);
    }

    std::string expression(const Type& type, Way way) const {
        switch (type.kind) {
        case Kind::null: return "null";
        case Kind::boolean: return "boolean";
        case Kind::number: return "number";
        case Kind::text: return "string";
        case Kind::anything: return "unknown";
        case Kind::bytes: return "Uint8Array";
        case Kind::list: return in_list(type.parts[0](), way) + "[]";
        case Kind::map: return "Record<string, " + expression(type.parts[0](), way) + ">";
        case Kind::nullable: return expression(type.parts[0](), way) + " | null";
        // The page may pass null instead of leaving the member out; in what it gets, the member is
        // simply absent.
        case Kind::omitted:
            return expression(type.parts[0](), way) + (way == Way::from_page ? " | null" : "");
        case Kind::defaulted: return expression(type.parts[0](), way);
        case Kind::channel: return "CommandChannel<" + expression(type.parts[0](), Way::to_page) + ">";
        case Kind::record: return record_name(type, way);
        case Kind::words: {
            std::string text;
            for (auto word : type.words)
                text += (text.empty() ? "'" : " | '") + std::string(word) + "'";
            return text;
        }
        case Kind::tagged: {
            std::string text;
            // The word at i is the tag of the part at i, which gives ({ kind: 'a' } & A) | ({
            // kind: 'b' } & B) for a tag named kind.
            for (std::size_t i = 0; i < type.parts.size(); ++i) {
                const auto record = expression(type.parts[i](), way);
                text += i ? " | " : "";
                text += type.words.empty() // json::Untagged
                            ? record
                            : fmt::format("({{ {}: '{}' }} & {})", type.name, type.words[i], record);
            }
            return text;
        }
        }
        return {};
    }

    // A nullable text called note becomes note?: string | null from the page, but note: string |
    // null to it.
    std::string member(std::string_view name, const Type& type, Way way) const {
        return std::string(name) + (may_be_left_out(type, way) ? "?: " : ": ") + expression(type, way);
    }

    // Each record once, by name.
    std::string text() const {
        // The sets are ordered by address, which can change from run to run; the map sorts by name
        // and keeps the output stable.
        std::map<std::string, std::string> declarations;
        for (Way way : {Way::to_page, Way::from_page})
            for (const Type* type : records_[way == Way::to_page]) {
                std::string declaration = "export interface " + record_name(*type, way) + " {\n";
                for (const auto& each : type->members)
                    declaration += "  " + member(each.name, each.type(), way) + "\n";
                // A record that goes both ways without differing arrives here twice with the same
                // name and text, which is fine. Only a different text under a known name is fatal.
                auto [known, is_new] = declarations.emplace(record_name(*type, way), declaration + "}\n");
                if (!is_new && known->second != declaration + "}\n")
                    fatal("two different records are named " + known->first);
            }
        std::string all;
        for (const auto& [name, declaration] : declarations)
            all += declaration + "\n";
        return all;
    }

  private:
    // In TypeScript [] binds tighter than |, so 'a' | 'b'[] would mean the word a or a list of b.
    // The brackets make it a list of either.
    std::string in_list(const Type& type, Way way) const {
        bool is_union = type.kind == Kind::nullable || type.kind == Kind::words || type.kind == Kind::tagged;
        return is_union ? "(" + expression(type, way) + ")" : expression(type, way);
    }

    // A record Rule with a nullable member that goes both ways is Rule in what the page gets and
    // RuleArgument in what it passes. If it goes one way only, or reads the same in both, it stays
    // Rule.
    std::string record_name(const Type& type, Way way) const {
        bool goes_both_ways = way == Way::from_page && records_[true].contains(&type);
        return std::string(type.name) + (goes_both_ways && differs(type) ? "Argument" : "");
    }

    // Looks through parts and members for a kind that is written differently by direction. Each
    // call has its own copy of seen, which ends the recursion when a type leads back to itself.
    bool differs(const Type& type, std::set<const Type*> seen = {}) const {
        if (!seen.insert(&type).second)
            return false;
        auto differs_within = [&](Type::Ref ref) { return differs(ref(), seen); };
        return type.kind == Kind::nullable || type.kind == Kind::defaulted || type.kind == Kind::omitted ||
               std::ranges::any_of(type.parts, differs_within) ||
               std::ranges::any_of(type.members,
                                   [&](const auto& member) { return differs_within(member.type); });
    }

    // The index is the comparison way == Way::to_page, so false, or 0, is from the page.
    std::set<const Type*> records_[2]; // from the page, to the page
};

} // namespace

std::string page_types(const Commands& commands) {
    Declarations declarations;
    bool has_channels = false;
    std::string text;

    // Commands of plugins are passed over in each use below; events are not filtered.
    auto own = [&](auto use) {
        for (const auto& [name, command] : commands.all())
            if (!name.starts_with("plugin:"))
                use(name, command);
    };
    // Has to be complete before the first expression is written, or a record could be named before
    // its second direction is known.
    own([&](const auto&, const Command& command) {
        declarations.find_records(command.answer(), Way::to_page);
        for (auto argument : command.arguments) {
            declarations.find_records(argument(), Way::from_page);
            has_channels |= argument().kind == Kind::channel;
        }
    });
    for (const auto& [name, payload] : commands.events())
        declarations.find_records(payload(), Way::to_page);

    if (has_channels)
        text += "import type { CommandChannel } from './channel'\n\n";
    text += "export interface Commands {\n";
    own([&](const std::string& name, const Command& command) {
        std::string arguments;
        // The key at i names the argument at i, so both lists must run in parallel. Two arguments
        // give { a: string; b: number }, none gives {}.
        for (std::size_t i = 0; i < command.keys.size(); ++i)
            arguments += (i ? "; " : " ") +
                         declarations.member(command.keys[i].name, command.arguments[i](), Way::from_page);
        text += "  " + name + ": { args: {" + arguments + (arguments.empty() ? "" : " ") +
                "}; answer: " + declarations.expression(command.answer(), Way::to_page) + " }\n";
    });
    text += "}\n\nexport interface Events {\n";
    for (const auto& [name, payload] : commands.events()) {
        // A name with a placeholder, such as x:{}, becomes the template key [event:
        // `x:${string}`], which matches a whole family of events. Only the first {} is replaced.
        auto open_part = name.find("{}");
        auto key = open_part == name.npos
                       ? "'" + name + "'"
                       : "[event: `" + std::string(name).replace(open_part, 2, "${string}") + "`]";
        text += "  " + key + ": " + declarations.expression(payload(), Way::to_page) + "\n";
    }
    text += "}\n";
    std::string for_main_only;
    own([&](const std::string& name, const Command&) {
        // A command without a row in the table is left out of the list.
        if (const auto* row = command_row(name); row && row->is_for_main_only)
            for_main_only += "  '" + name + "',\n";
    });
    if (!for_main_only.empty())
        text +=
            "\nexport const mainWindowCommands: readonly (keyof Commands)[] = [\n" + for_main_only + "]\n";
    auto records = declarations.text();
    // Each declaration ends with a blank line; cutting one character lets the text end in a single
    // line break.
    return records.empty() ? text : text + "\n" + records.substr(0, records.size() - 1);
}

} // namespace velith::shell
