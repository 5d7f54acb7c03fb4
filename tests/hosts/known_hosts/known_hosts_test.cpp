/*
 * Checks the record of trusted host keys, first in memory and then as a sealed file for one
 * account. An access object is bound to the account that was signed in when it was made. Its
 * update reads the file, lets a callback change the record and saves the result if it differs,
 * while current only reads. The store tests share a temporary folder, fixed keys and a fixed
 * clock, and one of them makes fsync fail through a global switch.
 */
#include "hosts/known_hosts/access.h"
#include "hosts/known_hosts/endpoint.h"
#include "support/keys.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

static bool disk_is_full = false;

// Takes the place of the C library's function in this test program, so a full disk can be
// simulated without filling one. It uses the system call directly, because calling fsync here
// would call itself. errno is set as the real function would, since the error text is made from
// it.
extern "C" int fsync(int file) {
    if (disk_is_full) {
        errno = ENOSPC;
        return -1;
    }
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace velith::ssh::known_hosts {
namespace {

namespace fs = std::filesystem;

// The time ends up in the name of a damaged file that is put aside, so it has to be fixed for the
// test to find that file.
struct FixedClock : Clock {
    std::int64_t utc_ms() const override { return 1'700'000'000'999; }
};

// Two ports of one name with different keys, and only web:22 is confirmed. Both approvals are for
// h1 but differ in identity and endpoint, so forgetting one endpoint must leave the other's
// entries.
const KnownHosts known{
    .pins = {{"web:22", {"SHA256:a", true}}, {"web:2222", {"SHA256:b", false}}},
    .approvals = {{"h1", "i1", "web:22", "SHA256:a"}, {"h1", "i2", "web:2222", "SHA256:b"}},
    .lastKeys = {{"h1", {"web:22", "SHA256:a"}}},
};

TEST(KnownHostsRecord, AnswersByEndpoint) {
    EXPECT_EQ(endpoint(" Web\t", 22), "web:22");
    EXPECT_EQ(known.noted({"web:22"})->fingerprint, "SHA256:a");
    EXPECT_FALSE(known.noted({"db:22"}));
    EXPECT_TRUE(known.confirmed({"web:22"}, "SHA256:a"));
    EXPECT_FALSE(known.confirmed({"web:22"}, "SHA256:b"));
    // The fingerprint matches, but this pin was only noted and never confirmed, which is not
    // enough.
    EXPECT_FALSE(known.confirmed({"web:2222"}, "SHA256:b"));
    EXPECT_FALSE(known.confirmed({"db:22"}, "SHA256:a"));
    EXPECT_TRUE(known.is_approved("h1", "i1", "SHA256:a"));
    EXPECT_FALSE(known.is_approved("h1", "i1", "SHA256:b"));
    // Identity i2 is approved with SHA256:b. The key approved for i1 on the same host doesn't
    // carry over.
    EXPECT_FALSE(known.is_approved("h1", "i2", "SHA256:a"));
    EXPECT_FALSE(known.is_approved("h2", "i1", "SHA256:a"));
}

class KnownHostsStore : public testing::Test {
  protected:
    KnownHostsStore() { sign_in("u1"); }

    // The switch is global to the program, so it is put back here even if a test ends early while
    // it is on.
    ~KnownHostsStore() override { disk_is_full = false; }

    // All users get the same data key, so what keeps their files apart in these tests is the user
    // id.
    void sign_in(const std::string& user_id) { keys_.lock()->set_session(test::data_key(), user_id, 1); }

    // Each call makes a new access for whoever is signed in at that moment, so a following read
    // comes from the file and not from an object that remembers the change.
    KnownHostsAccess access() {
        const auto epoch = keys_.lock()->owner_epoch();
        return KnownHostsAccess::for_connection(keys_, device_keys_, folder_.path(), epoch, clock_).value();
    }

    static void fill(KnownHosts& hosts) { hosts = known; }

    // The odd spelling checks that forget normalises its input too: "WEB " and 22 mean web:22.
    static void forget_web(KnownHosts& hosts) { hosts.forget("WEB ", 22); }

    support::TemporaryFolder folder_;
    FixedClock clock_;
    // Must stay before keys_, which is built with it, just as folder_ must stay before file_;
    // members are initialised in the order of their declaration.
    key_manager::AccountScope scope_;
    key_manager::KeyManagerState keys_{scope_};
    cache::encryption::DeviceKeySlot device_keys_{[] { return test::counting_key(); }};
    fs::path file_ = folder_ / "known-hosts" / (crypto::account_file_stem("u1") + ".bin");
};

TEST_F(KnownHostsStore, KeepsWhatOneAccountTrusts) {
    ASSERT_TRUE(access().update(fill));
    EXPECT_EQ(access().current().value(), known);
    EXPECT_EQ(
        json::to_text(known),
        R"({"pins":{"web:22":{"fingerprint":"SHA256:a","confirmed":true},)"
        R"("web:2222":{"fingerprint":"SHA256:b","confirmed":false}},)"
        R"("approvals":[{"hostId":"h1","identityId":"i1","endpoint":"web:22","fingerprint":"SHA256:a"},)"
        R"({"hostId":"h1","identityId":"i2","endpoint":"web:2222","fingerprint":"SHA256:b"}],)"
        R"("lastKeys":{"h1":{"endpoint":"web:22","fingerprint":"SHA256:a"}}})");

    // Takes the pin, the approval and the last key of web:22 together. If one were left, the
    // forgotten key would still count somewhere.
    ASSERT_TRUE(access().update(forget_web));
    const auto left = access().current().value();
    EXPECT_EQ(left.pins, (std::map<std::string, Pin>{{"web:2222", {"SHA256:b", false}}}));
    EXPECT_EQ(left.approvals, std::vector{known.approvals[1]});
    EXPECT_TRUE(left.lastKeys.empty());

    // web:22 is already gone, so forgetting it again changes nothing and the file must keep its
    // exact bytes.
    const auto content = read_file(file_).value();
    ASSERT_TRUE(access().update(forget_web));
    EXPECT_EQ(read_file(file_).value(), content) << "written without a change";

    sign_in("u2");
    EXPECT_EQ(access().current().value(), KnownHosts{});
}

// Nobody is to be asked about all hosts behind a jump host after an update.
TEST_F(KnownHostsStore, KnowsTheKeysFromWhenAnAddressHadOneForAllWays) {
    const auto root = cache::encryption::get_device_keys(device_keys_).value()->known_hosts_root;
    // Writes the file without the store's own code. The labels, version and AAD have to match what
    // the store uses, or the file could not be opened and no pin would be found. The record has no
    // lastKeys, which must not stop it from being read.
    const crypto::SealedFiles files(root, "velith-known-hosts-seal-v1", "known_hosts", 1);
    const auto written = files.save(
        file_, "velith-known-hosts|v1|user:u1",
        JsonText{WipedString(R"({"pins":{"web:22":{"fingerprint":"SHA256:a","confirmed":true}},)"
                             R"("approvals":[{"hostId":"h1","identityId":"i1","endpoint":"web:22",)"
                             R"("fingerprint":"SHA256:a"}]})")});
    ASSERT_TRUE(written);
    const auto hosts = access().current().value();
    // Four combinations: with and without a team, directly and through gate:22. The pin names just
    // the address, so it has to count for all of them.
    for (const auto& team : {std::optional<std::string>(), {"t1"}})
        for (const auto& way : {std::vector<std::string>(), {"gate:22"}})
            EXPECT_TRUE(hosts.confirmed({"web:22", way, team}, "SHA256:a"));
    EXPECT_TRUE(hosts.is_approved("h1", "i1", "SHA256:a"));
}

TEST_F(KnownHostsStore, LosesNoChangeOfManyAtOnce) {
    std::vector<std::jthread> connections;
    // Each thread adds a pin of its own, "0" to "7", through its own access. Reading, changing and
    // saving must happen as one step, or a later save would drop pins that another thread had just
    // added.
    for (int i = 0; i < 8; ++i)
        connections.emplace_back([this, i] {
            EXPECT_TRUE(
                access().update([i](KnownHosts& hosts) { hosts.pins.emplace(std::to_string(i), Pin{}); }));
        });
    connections.clear();
    EXPECT_EQ(access().current()->pins.size(), 8u);
}

TEST_F(KnownHostsStore, NeverSavesOverPinsThatItCouldNotRead) {
    fs::create_directories(file_); // as unreadable as a file without permission, also for root
    // Reading treats the unreadable file as having no pins, but update refuses, because saving
    // from that empty record would replace pins that may still be there.
    EXPECT_EQ(access().current().value(), KnownHosts{});
    const auto refused = access().update(forget_web);
    ASSERT_FALSE(refused);
    EXPECT_FALSE(refused.error().account_changed);
    EXPECT_EQ(refused.error().text, IoError::from_code(EISDIR).text);
    fs::remove(file_);

    ASSERT_TRUE(access().update(fill));
    auto damaged = read_file(file_).value();
    // One flipped bit breaks the seal. Unlike the case above, the file can be read but its content
    // can't be opened.
    damaged[20] ^= 1;
    ASSERT_TRUE(replace_file(file_, damaged));
    EXPECT_EQ(access().current().value(), KnownHosts{});
    // Forgetting something in an empty record changes nothing, so nothing is saved and the damaged
    // file stays where it is.
    ASSERT_TRUE(access().update(forget_web));
    EXPECT_EQ(read_file(file_).value(), damaged);
    // This is a real change, so the damaged file is moved aside first and its bytes are kept under
    // a name with the time in it.
    ASSERT_TRUE(access().update(fill));
    EXPECT_EQ(access().current().value(), known);
    // replace_extension changes aside itself, swapping the final .bin for the longer ending, while
    // file_ stays as it is.
    auto aside = file_;
    EXPECT_EQ(read_file(aside.replace_extension("unreadable-1700000000999.bin")).value(), damaged);
}

TEST_F(KnownHostsStore, TellsWhenAChangeIsNotSaved) {
    ASSERT_TRUE(access().update(fill));
    disk_is_full = true;
    const auto refused = access().update(forget_web);
    // Switched off before the assertions, because a failed ASSERT leaves the test at once and the
    // reads below need a working disk.
    disk_is_full = false;
    ASSERT_FALSE(refused);
    EXPECT_FALSE(refused.error().account_changed);
    EXPECT_EQ(refused.error().text, IoError::from_code(ENOSPC).text);
    // The failed save must leave the earlier file whole, with web:22 still in it.
    EXPECT_EQ(access().current().value(), known);
}

TEST_F(KnownHostsStore, BelongsToTheAccountItWasOpenedFor) {
    const auto first = access();
    const auto epoch = keys_.lock()->owner_epoch();
    ASSERT_TRUE(first.update(fill));
    const auto content = read_file(file_).value();

    // The account changes while the update is already running, after the record was read and
    // before it would be saved. The update has to check the owner again at the end, or the change
    // of one account would be saved after another has signed in.
    const auto switched = first.update([&](KnownHosts& hosts) {
        sign_in("u2");
        forget_web(hosts);
    });
    ASSERT_FALSE(switched);
    EXPECT_TRUE(switched.error().account_changed);
    EXPECT_EQ(read_file(file_).value(), content);
    const std::string abandoned = "The signed-in account changed; connection abandoned";
    EXPECT_EQ(switched.error().text, abandoned);
    // The access stays bound to u1, so it neither writes nor reads for u2, and it doesn't move
    // over to the new account.
    EXPECT_EQ(first.update(fill).error().text, abandoned);
    EXPECT_EQ(first.current().error(), abandoned);
    // An epoch taken before the switch can't be used to open a new access either; the connection
    // has to start again.
    EXPECT_EQ(KnownHostsAccess::for_connection(keys_, device_keys_, folder_.path(), epoch, clock_).error(),
              "The signed-in account changed; connect again");
}

TEST_F(KnownHostsStore, IsEmptyWithoutTheDevicesKeys) {
    cache::encryption::DeviceKeySlot locked(
        []() -> Result<crypto::SecureBytes, std::string> { return Fail(std::string("no keyring")); });
    const auto epoch = keys_.lock()->owner_epoch();
    const auto access =
        KnownHostsAccess::for_connection(keys_, locked, folder_.path(), epoch, clock_).value();
    // Without device keys nothing can be sealed. update still reports success, so a connection
    // goes on, but nothing is remembered and no file or folder is created.
    EXPECT_TRUE(access.update(fill));
    EXPECT_EQ(access.current().value(), KnownHosts{});
    EXPECT_TRUE(fs::is_empty(folder_.path()));
}

} // namespace
} // namespace velith::ssh::known_hosts
