/*
 * Follows an update from download to install against a test server. A file is requested only if a
 * kept manifest names its version and digest, is stored only after its signature and digest have
 * been checked, and is checked again before it takes the program's place. The Artifacts tests
 * begin with a good release 2.2.0, spoil parts of it and look at both the error and the files left
 * behind. The last tests cover the helpers for pinning the endpoint, forming path segments and
 * pruning old downloads.
 */
#include "publisher.h"
#include "support/full_disk.h"
#include "update/artifacts.h"
#include "update/pending_folder.h"

namespace velith::update {
namespace {

namespace fs = std::filesystem;

const std::string unnamed = "checksum_mismatch: No verified release manifest names this update";
const std::string mismatch =
    "checksum_mismatch: Downloaded update checksum did not match the signed release manifest";
// Only the start of the message, since the reason follows it; tests compare it with starts_with.
const std::string invalid =
    "signature_invalid: The update does not verify against this build's updater key: ";

class Artifacts : public Published {
  protected:
    Artifacts() {
        // The kept manifest and the published release agree at first, so a test that changes one
        // side knows what caused the refusal.
        keep_manifest("2.2.0", "new");
        publish("2.2.0", "new");
    }

    std::string endpoint(const std::string& version) const {
        // One placeholder is written plainly and one with its braces percent-encoded. Both must be
        // filled in, as a=linux&b=program in the first test.
        return server_.url("/api/releases/check?a={{target}}&b=%7B%7Bbundle_type%7D%7D&targetVersion=" +
                           version);
    }

    auto download(const std::string& version = "2.2.0", const std::string& digest = digest_of("new")) {
        // The slash in a/b must not make a folder of its own: the file is stored under a_b.
        return update_download_artifact(installation_, {endpoint(version), version, "a/b", digest});
    }

    auto install(const std::string& path) {
        return update_install_downloaded(installation_, {endpoint("2.2.0"), "2.2.0", digest_of("new"), path});
    }

    const fs::path pending_ = update_pending_root(installation_.data);
};

TEST_F(Artifacts, AreDownloadedAndTakeTheProgramsPlace) {
    // The blank and the line break around the digest must not count, and the answer carries the
    // digest without them.
    const auto stored = download("2.2.0", " " + digest_of("new") + "\n").value();
    EXPECT_EQ(stored.path, pending_ / "a_b/app.bin");
    EXPECT_EQ(stored.sizeBytes, 3u);
    EXPECT_EQ(stored.sha256, digest_of("new"));
    EXPECT_TRUE(
        requests().at(0).starts_with("GET /api/releases/check?a=linux&b=program&targetVersion=2.2.0 "));
    EXPECT_EQ(content_of(installation_.program), "old");

    // A part file left over must neither stop the install nor outlive it.
    put(home_ / "bin/.velith.part", "left by a run that was killed");
    announce("2.2.0", signer_.sign("new", "version:2.2.0", "-l")); // of the file itself, not of its digest
    EXPECT_EQ(json::to_text(install(stored.path).value()), R"({"version":"2.2.0","currentVersion":"2.1.0"})");
    EXPECT_EQ(content_of(installation_.program), "new");
    EXPECT_EQ(fs::status(installation_.program).permissions(), fs::perms(0750));
    EXPECT_FALSE(fs::exists(home_ / "bin/.velith.part"));

    // The release service now only fails, yet installing the same stored file again must still
    // succeed.
    serve("/api/releases/check", answer(500));
    EXPECT_TRUE(install(stored.path)) << "a new page asks again";
}

TEST_F(Artifacts, NoRequestIsMadeBeforeAManifestNamesTheFile) {
    EXPECT_EQ(download("2.2.1").error(), unnamed);
    EXPECT_EQ(download("2.2.0", digest_of("other")).error(), unnamed);
    // A digest of blanks alone must not pass for a missing condition.
    EXPECT_EQ(download("2.2.0", " ").error(), unnamed);
    EXPECT_TRUE(requests().empty());
}

TEST_F(Artifacts, ARefusedDownloadLeavesNothing) {
    const std::string check = "/api/releases/check", file = "/files/app.bin";
    // Each row spoils the good release and gives the start of the error. "nex" fails both
    // signature and digest, and the signature error is the one reported. A signature made for
    // 2.0.0 does not serve for 2.2.0, nor does a version that is only part of a file entry. The
    // content "signed by one key alone" has a good signature, so it gets as far as the manifest's
    // digest and fails there. Build metadata counts too: 2.2.0+7 is not 2.2.0. A body of 3 bytes
    // announced as 9 is a failed download, not a short file.
    const std::pair<std::function<void()>, std::string> rows[] = {
        {[&] { serve(file, answer(200, "nex")); }, invalid},
        {[&] { announce("2.2.0", FileSigner().sign("new", "version:2.2.0")); }, invalid},
        {[&] { announce("2.2.0", signer_.sign("new", "version:2.0.0")); }, invalid},
        {[&] { announce("2.2.0", signer_.sign("new", "file:version:2.2.0")); },
         invalid + "The update signature does not specify"},
        {[&] { announce("2.2.0", "!"); }, invalid},
        {[&] { publish("2.2.0", "signed by one key alone"); }, mismatch},
        {[&] { publish("2.2.0+7", "new"); }, "No eligible native update is currently available"},
        {[&] { serve(check, answer(204)); }, "No eligible native update is currently available"},
        {[&] { serve(check, answer(200, "<html>")); }, "Failed to check updater endpoint: "},
        {[&] { serve(check, answer(500)); }, "Failed to check updater endpoint: "},
        {[&] {
             serve(check,
                   answer(200,
                          R"({"releases":[{"version":"2.2.0","url":"ftp://r.example/a","signature":""}]})"));
         },
         "Failed to check updater endpoint: the release service announces an address without https"},
        {[&] { serve(file, answer(404, "new")); }, "Failed to download update: "},
        {[&] { serve(file, "HTTP/1.1 200 X\r\nContent-Length: 9\r\n\r\nnew"); },
         "Failed to download update: "},
        {[&] { serve(file, answer(302, "", "Location: /elsewhere\r\n")); },
         "Failed to download update: a redirect leads to an address without https"},
    };
    for (const auto& [spoil, refusal] : rows) {
        // Restores the release, so that what the row before has spoiled does not decide this one.
        publish("2.2.0", "new");
        spoil();
        const auto outcome = refusal_of(download());
        EXPECT_TRUE(outcome.starts_with(refusal)) << outcome << " in place of " << refusal;
        // No download has succeeded in this test, so not even the folder may be there.
        EXPECT_FALSE(fs::exists(pending_)) << refusal;
    }
}

TEST_F(Artifacts, TheInstallMakesEveryCheckAgain) {
    const auto path = download().value().path;
    // This file exists, but the path leaves the pending folder once the .. is resolved, and it is
    // refused for that before its content matters.
    EXPECT_EQ(install(pending_ / "../manifests/2.2.0.json").error(),
              "Download path is outside the managed update directory");
    EXPECT_TRUE(install(pending_ / "gone").error().starts_with("Failed to read downloaded update: "));
    put(pending_ / "changed", "nex");
    // Here the mismatch is reported for bytes that gave the signature error on download, so the
    // install puts the digest first.
    EXPECT_EQ(install(pending_ / "changed").error(), mismatch);
    announce("2.2.0", FileSigner().sign("new", "version:2.2.0"));
    EXPECT_TRUE(install(path).error().starts_with(invalid));
    // Brings the good signature back, so that the missing manifest is the only reason left to
    // refuse.
    publish("2.2.0", "new");
    fs::remove(installation_.data / "updates/manifests/2.2.0.json");
    EXPECT_EQ(install(path).error(), unnamed);
    EXPECT_EQ(content_of(installation_.program), "old");
}

TEST_F(Artifacts, AnInstallWithoutRoomLeavesTheOldProgram) {
    const auto path = download().value().path;
    // The new program is written to a part file beside the old one, so a failed write must leave
    // the old one whole and take the part file away.
    const auto outcome = support::on_full_disk(1, [&] { return refusal_of(install(path)); });
    EXPECT_TRUE(outcome.starts_with("Failed to install downloaded update: ")) << outcome;
    EXPECT_EQ(content_of(installation_.program), "old");
    EXPECT_FALSE(fs::exists(home_ / "bin/.velith.part"));
}

TEST_F(Artifacts, AProgramThatCouldNotStartHereIsNotInstalled) {
    // Makes a manifest and a release for the given bytes, downloads them and tries the install.
    // The answer is the error, or empty text when it went through.
    const auto update_to = [&](const std::string& file) {
        keep_manifest("2.2.0", file);
        publish("2.2.0", file);
        const auto path = download("2.2.0", digest_of(file)).value().path;
        return refusal_of(
            update_install_downloaded(installation_, {endpoint("2.2.0"), "2.2.0", digest_of(file), path}));
    };
    const auto program = read_file("/bin/true").value();
    auto needs_more = program;
    // Swaps four letters for four, so libc.so.6 becomes libq.so.6 and nothing else in the binary
    // shifts. If the name is not found, replace throws and the test fails.
    needs_more.replace(needs_more.find("libc.so.6"), 4, "libq");
    EXPECT_EQ(update_to(needs_more), "Failed to install downloaded update: this system lacks a library that "
                                     "the new version needs");
    EXPECT_EQ(content_of(installation_.program), "old");
    EXPECT_FALSE(fs::exists(home_ / "bin/.velith.part"));
    // The unchanged program goes through the same steps, which shows that the library's name alone
    // caused the refusal.
    EXPECT_EQ(update_to(program), "");
    EXPECT_EQ(content_of(installation_.program), program);
}

TEST(Endpoint, MustBeTheOwnServiceAndPinned) {
    const std::string foreign = "Updater endpoint is not this build's release service";
    const std::string loose = "Updater endpoint is not pinned to the expected version";
    // The first row passes once it is normalised: scheme and host in lower case, 443 as the
    // default port of https, x/.. dropped and 1%2E4.2 decoded to 1.4.2. The foreign rows each
    // differ in one part, down to a trailing slash or an empty fragment. In the last row the right
    // version stands twice, and is refused because it must be given once.
    const std::pair<const char*, std::string> rows[] = {
        {"HTTPS://R.example:443/api/x/../releases/check?x=1&targetVersion=1%2E4.2", ""},
        {"http://r.example/api/releases/check?targetVersion=1.4.2", foreign},
        {"https://r.example.org/api/releases/check?targetVersion=1.4.2", foreign},
        {"https://r.example:444/api/releases/check?targetVersion=1.4.2", foreign},
        {"https://u@r.example/api/releases/check?targetVersion=1.4.2", foreign},
        {"https://r.example/api/releases/check/?targetVersion=1.4.2", foreign},
        {"https://r.example/api/releases/check?targetVersion=1.4.2#", foreign},
        {"https://r.example/api/releases/check", loose},
        {"https://r.example/api/releases/check?targetVersion=1.4.3", loose},
        {"https://r.example/api/releases/check?targetVersion=1.4.2&targetVersion=1.4.2", loose},
    };
    for (const auto& [endpoint, refusal] : rows)
        EXPECT_EQ(refusal_of(pinned_updater_endpoint(endpoint, "https://r.example//", "1.4.2")), refusal)
            << endpoint;
}

TEST(PendingFolder, NamesAndPathsAreMadeHarmless) {
    // Characters count, not bytes: slash, ü and blank give the three underscores of a___b. Percent
    // signs are replaced, not decoded. A name with only dots and underscores left yields the
    // fallback.
    for (const auto& [name, segment] : std::map<std::string, std::string>{{"a/ü b", "a___b"},
                                                                          {"app%20v2.deb", "app_20v2.deb"},
                                                                          {"_._a.", "_a"},
                                                                          {"..", "else"},
                                                                          {"../..", "else"},
                                                                          {"._.", "else"},
                                                                          {"", "else"}})
        EXPECT_EQ(sanitize_path_segment(name, "else"), segment) << name;
    // A leading .. has nothing to remove and is dropped, so neither /../a nor ../x climbs above
    // its start.
    for (const auto& [path, normal] : std::map<std::string, std::string>{
             {"/a/b/../c", "/a/c"}, {"/../a", "/a"}, {"../x", "x"}, {"/a//./b/", "/a/b"}})
        EXPECT_EQ(normalize_path(path).string(), normal);
    // A neighbouring folder whose name merely begins alike must not count as inside, as it would
    // if the paths were compared as plain text.
    EXPECT_FALSE(validate_download_path("/d", "/d/updates/pending2/x"));
}

TEST(PendingFolder, PruningKeepsOneFileAndFollowsNoLink) {
    const support::TemporaryFolder data;
    const auto root = update_pending_root(data.path());
    // A pending folder that does not exist yet is an empty result, not an error.
    EXPECT_TRUE(prune_downloads(data.path(), "").value().empty());
    for (const char* name : {"a/kept", "a/other", "b/c/d", "../outside/file"})
        put(normalize_path(root / name), "x");
    fs::create_directory_symlink(root / "../outside", root / "link");

    // The path to keep is trimmed and normalised before it is compared, so the blank and the b/..
    // do not cost the file its place.
    auto removed = prune_downloads(data.path(), " " + (root / "b/../a/kept").string()).value();
    // Directory entries come in no set order, so the list is sorted before the comparison.
    std::ranges::sort(removed);
    // Folder b goes as a whole and is listed once, while a stays for the file kept in it. Of the
    // link only the link itself is removed.
    EXPECT_EQ(removed, (std::vector<std::string>{root / "a/other", root / "b", root / "link"}));
    EXPECT_EQ(content_of(root / "a/kept"), "x");
    // A path outside the pending folder keeps nothing inside it, so a goes too, and the outside
    // file itself is left alone.
    EXPECT_EQ(prune_downloads(data.path(), (root / "../outside/file").string()).value(),
              std::vector<std::string>{root / "a"});
    EXPECT_EQ(content_of(root / "../outside/file"), "x");
}

} // namespace
} // namespace velith::update
