/*
 * Saves, loads and opens encrypted files and watches how they reach the disk. For that, fsync and
 * rename are replaced for the whole test program: both note their call in a shared list, and fsync
 * can also pretend that the disk is full. The fixture clears the list before a test and switches
 * the full disk off after it. Tests of saving work on a path in a temporary folder, while tests of
 * the content seal a chosen text themselves and pass it straight to open.
 */
#include "crypto/primitives.h"
#include "crypto/sealed_files.h"
#include "error/io_error.h"
#include "support/keys.h"
#include "support/temporary_folder.h"

#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace {

// What the program asked of the disk, in its order.
std::vector<std::string> steps;
// While this is set the flush fails, not the write, so the error comes when a save has already
// written its data.
bool disk_is_full = false;

} // namespace

// A definition in the program takes the place of the C library's. The real work goes through
// syscall, as a call to fsync from here would end up in this function again.
extern "C" int fsync(int file) {
    steps.emplace_back("flush");
    if (disk_is_full) {
        errno = ENOSPC;
        return -1;
    }
    return static_cast<int>(syscall(SYS_fsync, file));
}

// Only notes the call; the kernel still renames, so the saved file does take its place.
extern "C" int rename(const char* from, const char* to) noexcept {
    steps.emplace_back("rename");
    return static_cast<int>(syscall(SYS_rename, from, to));
}

namespace velith::crypto {
namespace {

namespace fs = std::filesystem;

// Goes into the encryption as additional data. A file opens only with the text it was saved with,
// which ties it to one account.
constexpr std::string_view bound = "notes|v1|user:user-one";

struct Notes {
    std::string first;
    std::vector<int> rest;

    bool operator==(const Notes&) const = default;
};
// These names become the JSON keys, and the type's name appears in error texts, so renaming a
// field changes the file format.
BOOST_DESCRIBE_STRUCT(Notes, (), (first, rest))

class SealedFilesTest : public testing::Test {
  protected:
    SealedFilesTest() { steps.clear(); }

    // Runs even when an ASSERT ends a test early, so a full disk cannot spill over into the next
    // test.
    ~SealedFilesTest() override { disk_is_full = false; }

    // One entry means that no temporary file was left beside the real one.
    std::size_t files_beside() const {
        return std::distance(fs::directory_iterator(file_.parent_path()), {});
    }

    // A sealed file that holds this text.
    Bytes holding(std::string_view json) const {
        // Twelve zero bytes as the nonce, the same as the empty one in the encryption below.
        Bytes file(12);
        // Key and label must be the ones that files_ is made with, or nothing sealed here would
        // open.
        const auto key = hkdf_sha256(test::counting_key(), "notes-seal");
        const auto sealed = *chacha20poly1305_encrypt(as_bytes(json), key.as_array(), {}, bound);
        file.insert(file.end(), sealed.begin(), sealed.end());
        return file;
    }

    // Stays above file_, because members are set up in this order and the path is built from the
    // folder.
    support::TemporaryFolder folder_;
    // Nothing makes the folders "data/notes" in advance, so a first save has to create them.
    fs::path file_ = folder_ / "data/notes/stem.grants.bin";
    SealedFiles files_{test::counting_key(), "notes-seal", "notes", 1};
    Notes notes_{"a secret host", {1, 2}};
};

TEST_F(SealedFilesTest, KeepWhatTheyAreGiven) {
    // A missing file is a success without a value, not an error.
    EXPECT_EQ(files_.load<Notes>(file_, bound).value(), std::nullopt);
    for (const char* first : {"an older text", "a secret host"})
        ASSERT_TRUE(files_.save(file_, bound, Notes{first, {1, 2}}));
    EXPECT_EQ(files_.load<Notes>(file_, bound).value(), notes_);

    EXPECT_EQ(fs::status(file_).permissions(), fs::perms(0600));
    EXPECT_EQ(files_beside(), 1u);
    // Two saves, each with a flush before and after its rename. The first flush puts the content
    // on the disk before the name points to it; without it a crash could leave the name on an
    // incomplete file. Loading adds no steps.
    EXPECT_EQ(steps, (std::vector<std::string>{"flush", "rename", "flush", "flush", "rename", "flush"}));
    std::ifstream stream(file_, std::ios::binary);
    const std::string content(std::istreambuf_iterator<char>(stream), {});
    for (const char* word : {"user-one", "secret", "notes", "version"})
        EXPECT_EQ(content.find(word), content.npos) << word;
}

// Whoever took an unreadable file for a missing one would save an empty record over it.
TEST_F(SealedFilesTest, TellMissingFromUnreadable) {
    // A folder in the file's place exists but cannot be read, so the result must be an error and
    // not "missing".
    fs::create_directories(file_);
    const auto folder = files_.load<Notes>(file_, bound);
    ASSERT_FALSE(folder);
    EXPECT_EQ(folder.error().kind, SealedFileError::Kind::not_read);
    EXPECT_EQ(folder.error().text, IoError::from_code(EISDIR).text);

    fs::remove(file_);
    std::ofstream(file_) << "damaged";
    // The file can be read, but its 7 bytes are fewer than a nonce has, so this is the other kind
    // of error.
    EXPECT_EQ(files_.load<Notes>(file_, bound).error().kind, SealedFileError::Kind::not_opened);
    // A path that leads through a file cannot exist, so it counts as missing.
    EXPECT_EQ(files_.load<Notes>(file_ / "below a file", bound).value(), std::nullopt);
}

TEST_F(SealedFilesTest, AFailedSaveChangesNothing) {
    ASSERT_TRUE(files_.save(file_, bound, notes_));
    disk_is_full = true;
    EXPECT_EQ(files_.save(file_, bound, Notes{}).error(), IoError::from_code(ENOSPC).text);
    disk_is_full = false;
    EXPECT_EQ(files_.load<Notes>(file_, bound).value(), notes_);
    // The failed save has to take its temporary file away again.
    EXPECT_EQ(files_beside(), 1u);

    fs::remove(file_);
    // A folder in the way makes the save fail with the disk working. The one entry counted
    // afterwards is the folder itself.
    fs::create_directories(file_);
    EXPECT_EQ(files_.save(file_, bound, notes_).error(), IoError::from_code(EISDIR).text);
    EXPECT_EQ(files_beside(), 1u);

    EXPECT_EQ(files_.save("stem.bin", bound, notes_).error(), "store has no directory");
}

TEST_F(SealedFilesTest, OpenOnlyForTheirAccountOnTheirDevice) {
    const std::string refusal = "Decryption failed: Authentication tag invalid or wrong key";
    const auto file = holding(R"({"version":1,"notes":{"first":"x","rest":[]}})");
    EXPECT_EQ(files_.open<Notes>(file, bound).value(), (Notes{"x", {}}));
    EXPECT_EQ(files_.open<Notes>(file, "notes|v1|user:user-two").error(), refusal);

    const SealedFiles other_device(test::data_key(), "notes-seal", "notes", 1);
    const SealedFiles other_owner(test::counting_key(), "hosts-seal", "notes", 1);
    EXPECT_EQ(other_device.open<Notes>(file, bound).error(), refusal);
    EXPECT_EQ(other_owner.open<Notes>(file, bound).error(), refusal);
    // Changes one bit in each byte in turn, which covers the nonce, the encrypted text and the
    // tag.
    for (std::size_t i = 0; i < file.size(); ++i) {
        auto changed = file;
        changed[i] ^= 1;
        EXPECT_EQ(files_.open<Notes>(changed, bound).error(), refusal) << i;
    }
    // 12 bytes are a nonce with nothing behind it: long enough to try, but without a tag. With 11
    // even the nonce is incomplete, which has a message of its own.
    EXPECT_EQ(files_.open<Notes>(Bytes(12), bound).error(), refusal);
    EXPECT_EQ(files_.open<Notes>(Bytes(11), bound).error(), "too short");
}

TEST_F(SealedFilesTest, TellWhatIsWrongWithTheirContent) {
    // An empty error means that the text must open. The first row shows that order does not
    // matter, that unknown fields are skipped and that a "notes" deeper inside is not taken for
    // the real one. A version must be a whole number without sign, so "1", 1.0 and -1 count as
    // none. It is judged before the content: version 2 with empty notes reports the format and not
    // the missing fields.
    const struct {
        const char *json, *error;
    } rows[] = {
        {R"({"more":{"notes":1},"notes":{"rest":[],"first":"x"},"version":1})", ""},
        {R"({"version":1})", "no notes"},
        {R"({"notes":{"first":"x","rest":[]}})", "no version"},
        {R"({"version":"1","notes":{}})", "no version"},
        {R"({"version":1.0,"notes":{}})", "no version"},
        {R"({"version":-1,"notes":{}})", "no version"},
        {R"({"version":2,"notes":{}})", "format 2"},
        {R"({"version":18446744073709551615})", "format 18446744073709551615"},
        {R"({"version":1,"notes":{"first":"x"}})", "missing field `rest`"},
        {R"({"version":1,"notes":[]})", "invalid type: sequence, expected struct Notes"},
        {R"([1])", "invalid type: sequence, expected a map"},
        {R"({"version":1)", "unexpected end of the JSON text"},
        {R"({"version":1,"notes":{"first":"x","rest":[]}}x)", "trailing characters behind the JSON text"},
        {"", "unexpected end of the JSON text"},
    };

    // Each text is sealed correctly, so the error can come from its content alone.
    for (const auto& [json, error] : rows) {
        const auto opened = files_.open<Notes>(holding(json), bound);
        EXPECT_EQ(opened ? "" : opened.error(), error) << json;
    }
}

} // namespace
} // namespace velith::crypto
