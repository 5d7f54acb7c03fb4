/*
 * Finds a release by its exact version, downloads its one file, checks who signed it and for which
 * version, and puts it in the program's place. A caller goes from check to download to install;
 * download verifies the file itself, while install takes the bytes as they are. Both requests go
 * through get, which follows redirects and hands back the final address. The requests end early
 * when the program does.
 */
#include "update/updater.h"

#include "crypto/minisign.h"
#include "utils/base64.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/guarded.h"
#include "utils/json.h"
#include "utils/process.h"
#include "utils/tasks.h"
#include "utils/text.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velith::update {

using namespace std::chrono_literals;

namespace {

constexpr int most_redirects = 10;
// These limits, 16 MiB and 1 GiB, bound what read_all may take into memory for one answer.
constexpr std::size_t largest_announcement = 16 << 20;
constexpr std::size_t largest_program = 1 << 30;

struct AnnouncedRelease {
    std::string version;
    std::string url;
    std::string signature;
};

struct Announcement {
    std::vector<AnnouncedRelease> releases;
};

BOOST_DESCRIBE_STRUCT(AnnouncedRelease, (), (version, url, signature))
BOOST_DESCRIBE_STRUCT(Announcement, (), (releases))

std::string fill_placeholders(std::string address, const std::string& version) {
    // Each name is looked for in plain and in percent-encoded braces, because the address comes
    // from a parsed Url, whose text may have them encoded. For version 1.4.0, both
    // "{{current_version}}" and "%7B%7Bcurrent_version%7D%7D" become "1.4.0".
    const std::pair<std::string, std::string> values[] = {
        {"target", "linux"}, {"arch", "x86_64"}, {"current_version", version}, {"bundle_type", "program"}};
    for (const auto& [name, value] : values)
        for (const auto& placeholder : {"{{" + name + "}}", "%7B%7B" + name + "%7D%7D"})
            for (std::size_t at; (at = address.find(placeholder)) != address.npos;)
                address.replace(at, placeholder.size(), url::encode(value));
    return address;
}

std::string unexpected_status(const http::Response& response) {
    return fmt::format("the release service answered with status {}", response.status);
}

Result<void, std::string> check_signature(const Installation& installation, const Update& update,
                                          ByteView file) {
    const auto key = base64::decode(installation.updater_key);
    // Both kinds of key must be present, although this check itself uses just the updater key.
    if (!key || !installation.has_keys())
        return Fail(std::string("this build has no keys for updates"));
    const auto signature = base64::decode(text::trim(update.signature));
    if (!signature)
        return Fail(std::string("the signature can't be decoded"));
    // The version is read from the comment that a successful verification returns, not from the
    // announcement, which is unsigned.
    const auto comment = TRY(crypto::minisign::verify(as_text(*key), as_text(*signature), file));

    constexpr std::string_view name = "version:";
    // The comment is a list of fields parted by tabs, and the first version field decides.
    // "timestamp:17\tversion:1.4.0" passes for an update to 1.4.0 and fails for 1.5.0. A comment
    // without such a field fails below, even though the signature itself was right.
    for (const auto field : text::split(comment, '\t')) {
        if (!field.starts_with(name))
            continue;
        if (field.substr(name.size()) != update.version)
            return Fail(fmt::format("the file was signed as version {}, not as {}", field.substr(name.size()),
                                    update.version));
        return {};
    }
    return Fail(
        std::string("The update signature does not specify the version it was signed for, which "
                    "`requireSignedVersion` requires. Re-sign and re-publish this release, or disable "
                    "`requireSignedVersion`."));
}

// Has the system's loader look up the libraries of a program, which runs nothing of it. A new version that
// lacks a library would never start, so it could not go back to the old version either.
Result<void, IoError> check_libraries(const std::filesystem::path& program) {
    const Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    const auto loader = start_process({.words = {"/lib64/ld-linux-x86-64.so.2", "--list", program.string()},
                                       .outputs = {{nowhere.get(), nowhere.get()}}});
    // Where the loader can't be started at all, for example because it lies elsewhere, there is no
    // verdict and the install goes on.
    if (!loader)
        return {};
    const int status = TRY(wait_for_process(*loader));
    if (WIFEXITED(status) && WEXITSTATUS(status) != 0)
        return Fail(IoError::other("this system lacks a library that the new version needs"));
    return {};
}

// A running program's file can't be written to, but another file can take its name.
Result<void, IoError> replace_program(const std::filesystem::path& program, ByteView file) {
    struct Installing {};

    // Static, so that all Updaters of this process take turns: they share the one name of the part
    // file.
    static Guarded<Installing> installing{Rank::update_work};
    const auto alone = installing.lock();

    struct stat old;
    if (::stat(program.c_str(), &old) < 0)
        return Fail(IoError::last());
    // The part file lies beside the program, since a rename can't cross file systems.
    const auto part = program.parent_path() / ".velith.part";
    ::unlink(part.c_str()); // may be left from a run that was killed
    auto staged = TRY(StagedFile::at(part, as_text(file)));
    // The new file takes over the old one's permission bits: mode 0100755 gives 0755. It is synced
    // before the rename, so that after a power loss the program's name doesn't lead to content
    // that never reached the disk.
    const Descriptor written(::open(part.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    if (!written || ::fchmod(written.get(), old.st_mode & ALLPERMS) < 0 || ::fsync(written.get()) < 0)
        return Fail(IoError::last());
    // The loader can judge ELF files alone, so other files, such as scripts, skip this step. It
    // must come before the rename, while the old program is still in place.
    if (as_text(file).starts_with("\177ELF"))
        TRY(check_libraries(part));
    return staged.rename_to(program);
}

} // namespace

Result<Url, std::string> release_service_url(std::string_view base, std::string_view name) {
    while (base.ends_with('/'))
        base.remove_suffix(1);
    auto url = Url::parse(fmt::format("{}/api/releases/{}", base, name));
    if (!url)
        return Fail("Invalid release API URL: " + url.error());
    return url;
}

// The Installation is kept by reference and must outlive the Updater. Without a timeout, a slow
// download may go on as long as data keeps arriving, for 120 seconds is the limit on silence.
Updater::Updater(const Installation& installation, std::optional<std::chrono::milliseconds> timeout)
    : installation_(installation), client_({.connecting = 15s, .silence = 120s, .whole = timeout}) {}

Result<std::optional<Update>, std::string> Updater::check(const Url& endpoint,
                                                          std::string_view version) const {
    auto url = TRY(Url::parse(fill_placeholders(endpoint.text(), installation_.version)));
    auto response = TRY(get(url, "application/json"));
    if (response.status == 204)
        return std::nullopt;
    if (response.status != 200)
        return Fail(unexpected_status(response));
    const auto body = TRY(response.read_all(largest_announcement, tasks::program_end()));
    const auto announcement = TRY(json::read<Announcement>(as_text(body)));
    const auto release = std::ranges::find(announcement.releases, version, &AnnouncedRelease::version);
    if (release == announcement.releases.end())
        return std::nullopt;
    // After get, `url` is the address that answered, so a relative address is resolved against the
    // end of the redirects.
    auto file = TRY(url.join(release->url));
    // A service reached over plain http may announce an http file, but one reached over https
    // can't lead down to http.
    if (file.scheme != "https" && file.scheme != url.scheme)
        return Fail(std::string("the release service announces an address without https"));
    return Update{release->version, std::move(file), release->signature};
}

Result<Bytes, UpdaterError> Updater::download(const Update& update) const {
    // Takes the address by value, because get overwrites it while following redirects.
    const auto fetch = [&](Url url) -> Result<Bytes, std::string> {
        auto response = TRY(get(url, "application/octet-stream"));
        if (response.status / 100 != 2)
            return Fail(unexpected_status(response));
        return response.read_all(largest_program, tasks::program_end());
    };
    auto file = fetch(update.url);
    if (!file)
        return Fail(UpdaterError{file.error()});
    TRY(verify(update, *file));
    return *std::move(file);
}

Result<void, UpdaterError> Updater::verify(const Update& update, ByteView file) const {
    // Whatever check_signature reports is marked as a signature failure, missing keys included, so
    // a caller can tell it from a failed download.
    if (const auto checked = check_signature(installation_, update, file); !checked)
        return Fail(UpdaterError{checked.error(), true});
    return {};
}

Result<void, UpdaterError> Updater::install(ByteView file) const {
    if (const auto replaced = replace_program(installation_.program, file); !replaced)
        return Fail(UpdaterError{replaced.error().text});
    return {};
}

Result<http::Response, std::string> Updater::get(Url& url, std::string_view accept) const {
    // Allows ten redirects, thus eleven requests.
    for (int redirects = 0; redirects <= most_redirects; ++redirects) {
        auto response = TRY(
            client_.send({.url = url, .headers = {{"Accept", std::string(accept)}}}, tasks::program_end()));
        const auto location = http::find(response.headers, "Location");
        // A 3xx answer without a Location goes back to the caller, whose status check refuses it.
        if (response.status / 100 != 3 || !location)
            return response;
        url = TRY(url.join(*location));
        // Holds for each redirect, even when the first address was plain http.
        if (url.scheme != "https")
            return Fail(std::string("a redirect leads to an address without https"));
    }
    return Fail(std::string("too many redirects"));
}

} // namespace velith::update
