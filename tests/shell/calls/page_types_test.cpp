/*
 * Checks the TypeScript that page_types writes for a set of registered commands and events. The
 * types below cover the cases that are written differently: enums, tagged variants, nested and
 * recursive structs, and members that may be missing. The whole output is compared as one text, so
 * order and spacing count as well.
 */
#include "page/page_types.h"

#include <boost/describe.hpp>
#include <gtest/gtest.h>

using namespace velith;
using namespace velith::shell;

namespace {

enum class Side { left, right };

// Shows why a struct may need two interfaces. In an answer side and open are always there, but an
// argument may leave them out, so Tree gets a second form, TreeArgument, which its children use
// too.
struct Tree {
    std::string name;
    std::optional<Side> side;
    json::Omitted<std::int32_t> size;
    json::Defaulted<bool> open;
    std::vector<Tree> children;
};
BOOST_DESCRIBE_STRUCT(Tree, (), (name, side, size, open, children))

struct Key {
    json::Length length;
};
BOOST_DESCRIBE_STRUCT(Key, (), (length))

struct Password {
    SecureString text;
};
BOOST_DESCRIBE_STRUCT(Password, (), (text))

using Login = std::variant<Key, Password>;

} // namespace

template <>
inline constexpr auto json::words<Side> =
    std::to_array<json::Word<Side>>({{Side::left, "left"}, {Side::right, "right"}});
// The words stand in the order of the variant's alternatives: "key" marks a Key and "password" a
// Password, in the field "kind".
template <>
inline constexpr json::Tags<2> json::tags<Login> = {"Login", "kind", {"key", "password"}};

TEST(PageTypes, SayWhatCommandsTakeAndAnswerAndWhatEventsCarry) {
    Commands commands;
    commands.add("local_list_dir",
                 [](std::string) -> Result<std::map<std::string, Tree>, std::string> { return {}; });
    commands.add("agents_set_tree", [](const Tree&) -> Result<void, std::string> { return {}; });
    // The types are chosen for the test and don't suit the command; the names url, userId and
    // onMessage come from its row.
    commands.add("ws_proxy_open",
                 [](std::vector<Login>, std::optional<json::Value>, Tree) -> Result<JsonText, std::string> {
                     return {};
                 });
    // Registered but absent from the expected text: this plugin command is not offered to the
    // page's code.
    commands.add("plugin:store|get", {"store"}, [](std::string) -> Result<void, std::string> { return {}; });
    commands.declare_event<std::vector<std::optional<Side>>>("sides");
    // The braces stand for a part known at run time and become ${string} in the event's name.
    commands.declare_byte_event("ssh-data-{}");

    EXPECT_EQ(page_types(commands), R"(export interface Commands {
  agents_set_tree: { args: { tree: TreeArgument }; answer: null }
  local_list_dir: { args: { path: string }; answer: Record<string, Tree> }
  ws_proxy_open: { args: { url: (({ kind: 'key' } & Key) | ({ kind: 'password' } & Password))[]; userId?: unknown | null; onMessage: TreeArgument }; answer: unknown }
}

export interface Events {
  'sides': ('left' | 'right' | null)[]
  [event: `ssh-data-${string}`]: Uint8Array
}

export const mainWindowCommands: readonly (keyof Commands)[] = [
  'agents_set_tree',
]

export interface Key {
  length: number
}

export interface Password {
  text: string
}

export interface Tree {
  name: string
  side: 'left' | 'right' | null
  size?: number
  open: boolean
  children: Tree[]
}

export interface TreeArgument {
  name: string
  side?: 'left' | 'right' | null
  size?: number | null
  open?: boolean
  children: TreeArgument[]
}
)");
}
