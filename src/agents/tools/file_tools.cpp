#include "agents/tools/file_tools.h"

#include "agents/policy/visible_text.h"
#include "agents/tools/file_target.h"
#include "agents/tools/write_path.h"
#include "sftp/files/target.h"
#include "utils/base64.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents::tools {

namespace {

constexpr std::size_t most_entries = 1000;
constexpr std::size_t most_bytes = 1'048'576; // of one read or write
constexpr std::size_t longest_preview = 2000;
// The longest that Linux opens. The user may have to read it.
constexpr std::size_t longest_path = 4096;

struct ListedEntry {
    json::Omitted<std::uint32_t> modified;
    std::string name;
    json::Omitted<std::string> permissions;
    json::Omitted<std::uint64_t> size;
    std::string_view type;
};
BOOST_DESCRIBE_STRUCT(ListedEntry, (), (modified, name, permissions, size, type))

struct Listing {
    std::vector<ListedEntry> entries;
    std::string path;
    bool truncated;
};
BOOST_DESCRIBE_STRUCT(Listing, (), (entries, path, truncated))

struct FileRead {
    std::string_view encoding;
    std::string content;
    std::uint64_t offset;
    std::uint64_t bytes;
    json::Omitted<std::uint64_t> fileSize;
    bool truncated;
};
BOOST_DESCRIBE_STRUCT(FileRead, (), (encoding, content, offset, bytes, fileSize, truncated))

ListedEntry listed(const sftp::DirEntry& entry) {
    const auto& [size, owner, mode, times] = entry.attributes;
    const auto format = mode.value_or(0) & S_IFMT;
    return {
        .modified = times ? std::optional(times->modified) : std::nullopt,
        .name = entry.name,
        .permissions = mode ? std::optional(fmt::format("{:o}", *mode & 07777)) : std::nullopt,
        .size = size,
        .type = format == S_IFLNK   ? "symlink"
                : format == S_IFREG ? "file"
                : format == S_IFDIR ? "directory"
                                    : "other",
    };
}

// Whether the agent gets the content as text. With many control characters Base64 is shorter: in JSON each of
// them takes up to eight bytes.
bool reads_as_text(std::string_view content) {
    const auto controls = std::ranges::count_if(
        content, [](char c) { return c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
    return text::is_utf8(content) && static_cast<std::size_t>(controls) <= content.size() / 8;
}

// What a write was to replace when the user was asked about it. Unknown without such a question, or where the
// agents' account can't look.
struct AskedAbout {
    std::optional<sftp::Stamp> file = {};
    bool is_new = false; // there was none

    static AskedAbout from(const sftp::Answer<sftp::Attributes>& found) {
        if (found)
            return {.file = sftp::status_from(*found).stamp()};
        return {.is_new = found.error().is(sftp::StatusCode::no_such_file)};
    }
};

// Works on the file or folder that an action names. Each function gives the text for the agent.
class Operation {
  public:
    using Text = Result<std::string, std::string>;

    Operation(FileTarget target, const Mandate& mandate)
        : target_(std::move(target)), path_(mandate.action.text), as_root_(mandate.action.as_root),
          was_asked_(mandate.asked.at_all), stop_(mandate.stop) {}

    Text list() {
        const auto entries = TRY(step("list", target_.sftp->read_dir(path_, stop_)));
        Listing listing{{}, path_, entries.size() > most_entries};
        for (const auto& entry : std::span(entries).first(std::min(entries.size(), most_entries)))
            listing.entries.push_back(listed(entry));
        std::ranges::sort(listing.entries, {}, &ListedEntry::name);
        return json::to_pretty_text(listing);
    }

    Text read(std::uint64_t offset, std::size_t cap) {
        TRY(require_regular(target_.sftp->stat(path_, stop_)));
        auto file = TRY(step("open", target_.sftp->open(path_, sftp::OpenMode::read, {}, stop_)));
        const auto size = file.stat(stop_).value_or(sftp::Attributes()).size;
        Bytes bytes(cap + 1); // one more tells whether the file goes on
        file.start_at(offset);
        file.expect_size(std::min(size.value_or(UINT64_MAX), offset + bytes.size()));
        file.require_whole();
        std::size_t filled = 0;
        while (filled < bytes.size()) {
            const auto count = TRY(step("read", file.read(std::span(bytes).subspan(filled), stop_)));
            if (count == 0)
                break;
            filled += count;
        }
        bytes.resize(std::min(filled, cap));
        const bool is_text = reads_as_text(as_text(bytes));
        return json::to_pretty_text(FileRead{is_text ? "utf-8" : "base64",
                                             is_text ? std::string(as_text(bytes)) : base64::encode(bytes),
                                             offset, bytes.size(), size, filled > cap});
    }

    Text write(ByteView bytes, bool appends, const AskedAbout& asked_about) {
        if (as_root_)
            TRY(refuse_links_as_root(*target_.connection, target_.sftp, path_, stop_));
        else if (was_asked_)
            TRY(refuse_links(*target_.connection, target_.sftp, path_, stop_));
        const auto found = target_.sftp->stat(path_, stop_);
        if (found || !found.error().is(sftp::StatusCode::no_such_file))
            TRY(require_regular(found));
        // A new file can't take the name of a link that leads to no file yet. Appending makes the file there.
        const bool is_link = !found && target_.sftp->lstat(path_, stop_);
        TRY(appends || is_link ? append(bytes, found) : replace(bytes, found, asked_about));
        return fmt::format("{} {} bytes to {}{}.", appends ? "Appended" : "Wrote", bytes.size(), path_,
                           as_root_ ? " as root" : "");
    }

  private:
    Result<void, std::string> append(ByteView bytes, const sftp::Answer<sftp::Attributes>& found) {
        auto file = TRY(step("open", target_.sftp->open(path_, sftp::OpenMode::create_or_append, {}, stop_)));
        if (found) // some servers write at the offset even when appending
            file.start_at(found->size.value_or(0));
        TRY(step("write", file.write_all(bytes, stop_)));
        return step("write", file.close(stop_));
    }

    // The file itself is written, so that its hard links, its access list and what is mounted there stay.
    Result<void, std::string> replace(ByteView bytes, const sftp::Answer<sftp::Attributes>& found,
                                      const AskedAbout& asked_about) {
        const auto changed = fmt::format(
            "Nothing was written: {} was changed while the user was asked. Read it again.", path_);
        if (found && asked_about.is_new)
            return Fail(changed);
        sftp::Target::Wish wish{.path = path_,
                                .size = bytes.size(),
                                .digest = *sftp::Stamp::of(bytes).digest,
                                .text = bytes,
                                .is_for_old_itself = true,
                                .expected = asked_about.file,
                                .stop = stop_};
        if (found) {
            wish.path = TRY(step("open", target_.sftp->real_path(path_, stop_)));
            wish.old = sftp::status_from(*found);
        }
        auto opened = sftp::Target::open(*target_.sftp, wish);
        if (!opened && opened.error().kind == sftp::SftpError::Kind::outdated)
            return Fail(changed);
        const bool lacks_room = !opened && opened.error().is(sftp::StatusCode::failure);
        auto target = TRY(step(lacks_room ? "write" : "open", std::move(opened)));
        auto written = target.write(bytes);
        if (written)
            written = target.end();
        if (written)
            written = target.closed();
        return step(target.is_old_itself() ? "write the whole of" : "write", written);
    }

    template <class T>
    Result<T, std::string> step(std::string_view verb, sftp::Answer<T> answer) {
        if (!answer) {
            target_.connection->forget_if_gone(target_.sftp, answer.error());
            return Fail(fmt::format("Could not {} {}: {}", verb, path_, answer.error().text));
        }
        if constexpr (std::is_void_v<T>)
            return {};
        else
            return std::move(*answer);
    }

    // Opening a named pipe would block the server's side of the file session, which all agents share.
    Result<void, std::string> require_regular(const sftp::Answer<sftp::Attributes>& found) {
        if (!TRY(step("open", found)).is_regular())
            return Fail(fmt::format("Could not open {}: not a regular file", path_));
        return {};
    }

    FileTarget target_;
    const std::string& path_;
    bool as_root_;
    bool was_asked_;
    std::stop_token stop_;
};

Result<Call, std::string> file_call(AgentsRuntime& runtime, const AgentIdentity& agent,
                                    const std::string& server, ActivityKind kind, std::string path,
                                    bool as_root, std::function<Operation::Text(Operation&)> operate) {
    if (path.contains('\0')) // OpenSSH's SFTP server exits when it gets one
        return Fail("The path contains a NUL character.");
    if (path.size() > longest_path)
        return Fail("The path is too long.");
    return Call{
        .target = TRY(find_target(runtime, agent, server)),
        .action = {kind == ActivityKind::write_file ? AgentAction::Kind::write : AgentAction::Kind::read,
                   std::move(path), as_root},
        .kind = kind,
        .body = [kind,
                 operate = std::move(operate)](const Mandate& mandate) -> Result<ActionReport, std::string> {
            Operation operation(TRY(FileTarget::open(mandate, kind)), mandate);
            return ActionReport{TRY(operate(operation))};
        },
    };
}

Result<std::string, std::string> content_of(WriteFileArgs& args) {
    if (!args.content && !args.content_base64)
        return Fail("Give the content as content or content_base64 (an empty string writes an empty file).");
    if (args.content && args.content_base64)
        return Fail("Give content or content_base64, not both.");
    if (args.content)
        return std::move(*args.content);
    const auto bytes = base64::decode(text::trim(*args.content_base64));
    if (!bytes)
        return Fail("content_base64 is no base64: " + bytes.error().display());
    return std::string(as_text(*bytes));
}

Result<void, std::string> look_before_question(const Mandate& mandate, AskedAbout& asked_about) {
    const auto& path = mandate.action.text;
    if (mandate.action.as_root && !path.starts_with('/'))
        return {}; // root's home is another one
    const auto connection = TRY(mandate.connection());
    const auto permit = TRY(mandate.begin_on(*connection));
    const auto sftp = connection->sftp(mandate.stop);
    if (!sftp)
        return {};
    asked_about = AskedAbout::from((*sftp)->lstat(path, mandate.stop));
    return refuse_visible_links(*sftp, path, mandate.stop);
}

} // namespace

Result<Call, std::string> list_directory(AgentsRuntime& runtime, const AgentIdentity& agent,
                                         ListDirectoryArgs args) {
    const auto path = args.path && !text::trim(*args.path).empty() ? *args.path : ".";
    return file_call(runtime, agent, args.server, ActivityKind::list_directory, path, args.as_root,
                     &Operation::list);
}

Result<Call, std::string> read_file(AgentsRuntime& runtime, const AgentIdentity& agent, ReadFileArgs args) {
    const auto offset = args.offset.value_or(0);
    const auto cap = std::clamp<std::uint64_t>(args.max_bytes.value_or(262'144), 1, most_bytes);
    return file_call(runtime, agent, args.server, ActivityKind::read_file, args.path, args.as_root,
                     [=](Operation& file) { return file.read(offset, cap); });
}

Result<Call, std::string> write_file(AgentsRuntime& runtime, const AgentIdentity& agent, WriteFileArgs args) {
    const auto content = TRY(content_of(args));
    if (content.size() > most_bytes)
        return Fail(fmt::format("A write takes at most {} bytes.", most_bytes));
    if (text::trim(args.path).empty())
        return Fail("The path is empty.");
    const auto asked_about = std::make_shared<AskedAbout>();
    auto call = TRY(file_call(runtime, agent, args.server, ActivityKind::write_file, args.path, args.as_root,
                              [content, appends = args.append, asked_about](Operation& file) {
                                  return file.write(as_bytes(content), appends, *asked_about);
                              }));
    call.size = content.size();
    call.appends = args.append;
    call.check = [asked_about](const Mandate& mandate) {
        return look_before_question(mandate, *asked_about);
    };
    if (text::is_utf8(content))
        call.preview = visible_text(cut(content, longest_preview));
    return call;
}

} // namespace velith::agents::tools
