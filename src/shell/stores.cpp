/*
 * Keeps each opened store as parsed JSON in memory and writes changes through to one file per
 * store. A change holds the writing lock throughout: it copies the content, alters the copy,
 * writes the file, puts the copy in the map and then calls the callback. The map has a lock of its
 * own, held only for a lookup or a swap, so a reader doesn't wait for the disk.
 */
#include "shell/stores.h"

#include "utils/files.h"
#include "utils/text.h"

#include <cerrno>

namespace velith::shell {

// The pointer leads into the map, so the caller must hold the map's lock for as long as it uses
// the result.
static Result<const json::Object*, std::string> find(const auto& open, std::string_view name) {
    const auto found = open.find(name);
    if (found == open.end())
        return Fail("the store " + std::string(name) + " is not open");
    if (!found->second)
        return Fail(found->second.error());
    return &*found->second;
}

Result<void, std::string> Stores::open(const std::string& name) {
    auto writing = writing_.lock();
    // A store whose last reading failed doesn't count as open, so another call reads its file
    // again.
    if (is_open(name))
        return {};
    auto content = read(name);
    if (!content)
        content = Fail(text::to_utf8((folder_ / name).native()) + " can't be read: " + content.error());
    replace(name, content);
    if (!content)
        return Fail(content.error());
    return {};
}

bool Stores::is_open(std::string_view name) const {
    return find(*open_.lock(), name).has_value();
}

Result<json::Object, std::string> Stores::content(std::string_view name) const {
    const auto open = open_.lock();
    // The object is copied while the lock is still held.
    return *TRY(find(*open, name));
}

Result<std::optional<json::Value>, std::string> Stores::get(std::string_view name,
                                                            std::string_view key) const {
    const auto open = open_.lock();
    const auto* value = TRY(find(*open, name))->find(key);
    return value ? std::optional(*value) : std::nullopt;
}

Result<void, std::string> Stores::set(const std::string& name, const std::string& key, json::Value value) {
    auto writing = writing_.lock();
    auto content = TRY(this->content(name));
    content[key] = value;
    // The file comes first: if writing fails, this returns here and memory still matches the old
    // file.
    TRY(write(name, content));
    replace(name, std::move(content));
    changed_({name, key, std::move(value), true});
    return {};
}

Result<bool, std::string> Stores::erase(const std::string& name, const std::string& key) {
    auto writing = writing_.lock();
    auto content = TRY(this->content(name));
    if (!content.erase(key))
        return false;
    TRY(write(name, content));
    replace(name, std::move(content));
    changed_({name, key, {}, false});
    return true;
}

Result<void, std::string> Stores::clear(const std::string& name) {
    auto writing = writing_.lock();
    // The old keys are needed after the swap, to announce each of them as gone.
    auto before = TRY(content(name));
    TRY(write(name, {}));
    replace(name, {});
    announce_differences(name, before, {});
    return {};
}

Result<void, std::string> Stores::reload(const std::string& name) {
    auto writing = writing_.lock();
    auto before = TRY(content(name));
    // A file that can't be read ends the call here, and the content in memory stays. A file that
    // has been deleted reads as an empty store, so its keys are announced as gone.
    auto after = TRY(read(name));
    replace(name, after);
    announce_differences(name, before, after);
    return {};
}

Result<void, std::string> Stores::save(const std::string& name) {
    auto writing = writing_.lock();
    return write(name, TRY(content(name)));
}

Result<json::Object, std::string> Stores::read(const std::string& name) const {
    auto text = read_file(folder_ / name);
    if (!text && text.error().code == ENOENT)
        return json::Object();
    if (!text)
        return Fail(text.error().text);
    auto value = TRY(json::parse(*text));
    if (!value.object())
        return Fail(std::string("the file holds no JSON object"));
    return std::move(*value.object());
}

Result<void, std::string> Stores::write(const std::string& name, const json::Object& content) const {
    std::error_code ignored; // the writing itself says what is wrong
    std::filesystem::create_directories(folder_, ignored);
    auto written = replace_file(folder_ / name, json::write(content));
    if (!written)
        return Fail(written.error().text);
    return {};
}

void Stores::replace(const std::string& name, Content content) {
    open_.lock()->insert_or_assign(name, std::move(content));
}

// From {a: 1, b: 2} to {b: 3, c: 4} this announces that a is gone, then b as 3 and c as 4. An
// unchanged value is not announced.
void Stores::announce_differences(const std::string& name, const json::Object& before,
                                  const json::Object& after) const {
    for (const auto& [key, value] : before)
        if (!after.find(key))
            changed_({name, key, {}, false});
    for (const auto& [key, value] : after)
        if (const auto* old = before.find(key); !old || !(*old == value))
            changed_({name, key, value, true});
}

} // namespace velith::shell
