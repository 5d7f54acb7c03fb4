/*
 * Gives each test a temporary folder and the registered commands, and runs these with JSON
 * arguments and without a real window. call() builds an object of texts and hands it to run(),
 * which returns the answer as JSON text; put(), content() and path() work on the folder directly,
 * past the commands.
 */
#pragma once

#include "local_fs/commands/commands.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith::test {

// Calls the commands as a page does, in a folder of its own.
class LocalFilesTest : public testing::Test {
  protected:
    LocalFilesTest() { local_fs::register_commands(commands_); }

    // Arguments as keys and texts, one after the other.
    std::string call(const std::string& name, const std::vector<std::string>& arguments = {}) {
        // Keys and values alternate, and a key without a value at the end is dropped. Arguments
        // that aren't texts, such as true, need run().
        json::Object object;
        for (std::size_t i = 0; i + 1 < arguments.size(); i += 2)
            object[arguments[i]] = json::Value(arguments[i + 1]);
        return run(name, json::to_text(json::Value(std::move(object))));
    }

    // The name must belong to a registered command, since the result of find() is used without a
    // check.
    std::string run(const std::string& name, const std::string& arguments) {
        return commands_.run(*commands_.find(name), name, app_, window_, arguments).text.reveal();
    }

    static std::string quoted(const std::string& text) { return json::to_text(text); }

    // The name has to be relative; an absolute one would replace the folder when the two are
    // joined.
    std::string path(const std::string& name) const { return folder_.path() / name; }

    void put(const std::string& name, std::string_view content) const {
        std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
        ASSERT_TRUE(replace_file(path(name), content));
    }

    // A missing file reads as "(missing)", so it can be told from an empty one.
    std::string content(const std::string& name) const { return read_file(path(name)).value_or("(missing)"); }

    support::TemporaryFolder folder_;
    shell::App app_ = shell::App::without_windows();
    shell::Window window_{nullptr};
    shell::Commands commands_;
};

} // namespace velith::test
