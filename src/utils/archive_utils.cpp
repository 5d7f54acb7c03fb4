/*
 * Works out an archive's kind from its name, checks the names of new archives and turns listings
 * into entries. The detect functions for paths cut out the last part and hand it to
 * detect_archive_kind_from_name, which matches it against one table of endings. Both kinds of
 * listing end up in parse_archive_member_lines; for tar, the escapes are undone first. The parsers
 * set no limit of their own, so check_listing_size has to run before them.
 */
#include "utils/archive_utils.h"

#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::archive_utils {

namespace {

constexpr std::string_view kinds[] = {"tar.gz", "tgz", "tar.bz2", "tbz2", "tar.xz", "txz", "tar", "zip"};

AppError invalid(std::string_view what, std::string_view why) {
    return AppError::InvalidInput(std::string(what).append(why));
}

bool has_ending(std::string_view lower_name, std::string_view kind) {
    // The dot is required: "backup.tar.gz" has the ending "tar.gz", but "mytar.gz" doesn't, and a
    // bare "zip" has no ending at all.
    return lower_name.ends_with(kind) && lower_name.substr(0, lower_name.size() - kind.size()).ends_with('.');
}

// The last part of a path. A "/" at its end doesn't count, and neither does ".".
std::string_view last_part(std::string_view path) {
    const auto parts = text::split(path, '/');
    // Searches from the end, so "/srv/a.zip/./" gives "a.zip". A last ".." gives an empty text,
    // which the callers refuse.
    const auto last = std::ranges::find_if(parts.rbegin(), parts.rend(),
                                           [](auto part) { return !part.empty() && part != "."; });
    return last == parts.rend() || *last == ".." ? "" : *last;
}

bool begins_with_high_octal(std::string_view text) {
    const auto is_octal = [](char digit) { return digit >= '0' && digit <= '7'; };
    // A first digit of 2 or 3 means a byte from 128 to 255. Escapes of lower bytes, such as
    // "\012", stay as text, so a line break in a name can't split a line of the listing.
    return (text.starts_with("\\2") || text.starts_with("\\3")) && text.size() >= 4 && is_octal(text[2]) &&
           is_octal(text[3]);
}

} // namespace

Result<void, AppError> refuse_nul(std::string_view value, std::string_view label) {
    if (value.contains('\0'))
        return Fail(invalid(label, " must not contain NUL bytes."));
    return {};
}

Result<std::string, AppError> detect_archive_kind_from_name(std::string_view name) {
    TRY(refuse_nul(name, "Archive path"));
    // Only the comparison is in lower case. The kind comes back as the table spells it, so "A.TGZ"
    // gives "tgz", not "tar.gz".
    const auto lower = text::lower(name);
    for (const auto kind : kinds)
        if (has_ending(lower, kind))
            return std::string(kind);
    return Fail(invalid("Unsupported archive type: ", name));
}

Result<std::string, AppError> detect_archive_kind_from_path_str(std::string_view path) {
    // Looks at the whole path, because the check in detect_archive_kind_from_name sees only the
    // last part and would miss a NUL in a folder's name.
    TRY(refuse_nul(path, "Archive path"));
    const auto name = last_part(path);
    if (name.empty())
        return Fail(AppError::InvalidInput("Archive path must reference a file."));
    return detect_archive_kind_from_name(name);
}

Result<std::string, AppError> detect_archive_kind(const std::filesystem::path& path) {
    const auto name = last_part(path.native());
    // A path on Linux may hold bytes that aren't UTF-8. Such a name is refused here, before it can
    // get into the message about an unsupported type.
    if (name.empty() || !text::is_utf8(name))
        return Fail(AppError::InvalidInput("Archive path must reference a file."));
    return detect_archive_kind_from_name(name);
}

std::string_view tar_compression(std::string_view kind) {
    // The endings cover the short kinds too: "tgz" gives "z" and "tbz2" gives "j". Both "tar" and
    // "zip" give an empty text, so a caller has to tell zip apart itself.
    return kind.ends_with("gz") ? "z" : kind.ends_with("bz2") ? "j" : kind.ends_with("xz") ? "J" : "";
}

Result<std::string, AppError> ensure_archive_extension(std::string_view format, std::string_view name) {
    TRY(validate_archive_component(name, "Archive name"));
    if (format != "zip" && format != "tar.gz")
        return Fail(invalid("Unsupported archive format: ", format));
    std::string result(name);
    // An ending in capitals counts, so "A.ZIP" stays as it is for "zip". Another archive's ending
    // is kept: "a.tgz" becomes "a.tgz.tar.gz".
    if (!has_ending(text::lower(name), format))
        result.append(".").append(format);
    return result;
}

Result<void, AppError> validate_archive_component(std::string_view value, std::string_view label) {
    TRY(refuse_nul(value, label));
    // Trimmed only for these checks, so that " .. " is refused like "..". The caller's value keeps
    // its spaces.
    const auto name = text::trim(value);
    if (name.empty())
        return Fail(invalid(label, " must not be empty."));
    if (name == "." || name == ".." || name.find_first_of("/\\") != name.npos)
        return Fail(invalid(label, " must be a single file or folder name."));
    return {};
}

Result<void, AppError> check_listing_size(std::uint64_t members, std::uint64_t folders) {
    constexpr std::uint64_t most_members = 200'000, most_folders = 2'000'000;
    if (members > most_members || folders > most_folders)
        return Fail(AppError::InvalidInput(
            fmt::format("The archive is too large to look into: more than {} entries, or {} folders in their "
                        "paths. It can still be extracted.",
                        most_members, most_folders)));
    return {};
}

Result<void, AppError> check_listing_size(std::string_view listing) {
    // Counts separators without parsing. Backslashes count because the parser turns them into "/",
    // and so does the slash that closes a folder's path: "a/b/" adds two.
    return check_listing_size(std::ranges::count(listing, '\n'),
                              std::ranges::count(listing, '/') + std::ranges::count(listing, '\\'));
}

std::vector<ArchiveContentEntry> parse_archive_member_lines(std::string_view listing) {
    std::vector<ArchiveContentEntry> entries;
    for (const auto line : text::split(listing, '\n')) {
        std::string path(text::trim(line));
        std::ranges::replace(path, '\\', '/');
        // Comes after the replacement, so a path that ended in a backslash is a folder too. Blank
        // lines make no entry.
        if (!path.empty())
            entries.push_back({path, path.ends_with('/'), {}});
    }
    return entries;
}

std::vector<ArchiveContentEntry> parse_tar_listing(std::string_view listing) {
    std::string bytes;
    while (!listing.empty()) {
        if (begins_with_high_octal(listing)) {
            // "\303" gives 3 << 6 | 0 << 3 | 3 = 195 and "\251" gives 169, together the two UTF-8
            // bytes of "é".
            bytes +=
                static_cast<char>((listing[1] - '0') << 6 | (listing[2] - '0') << 3 | (listing[3] - '0'));
            listing.remove_prefix(4);
            continue;
        }
        // Two backslashes are taken in one step. Otherwise the second one, with "303" after it in
        // the name, would be read as the start of an escape.
        const auto plain = listing.substr(0, listing.starts_with("\\\\") ? 2 : 1);
        bytes += plain;
        listing.remove_prefix(plain.size());
    }
    // The conversion waits for all the bytes, since one character may be spread over several
    // escapes.
    return parse_archive_member_lines(text::to_utf8(bytes));
}

} // namespace velith::archive_utils
