/*
 * Runs the fido2 commands by name with JSON arguments against software security keys, which are
 * sockets in a temporary folder. The fixture gives the HidWorker a bus over that folder and a
 * clock that moves only when a test moves it. Signing and the choice of a signing device go to the
 * worker directly. Tests change the state of the key with key_.with, pull it out or let it answer
 * wrongly, and then compare the answer or the message for the user.
 */
#include "fido2/commands/commands.h"
#include "fido2/signing.h"
#include "fido2/types.h"
#include "support/comes_true.h"
#include "support/command.h"
#include "support/moved_clock.h"
#include "support/software_key.h"
#include "support/temporary_folder.h"
#include "support/written_log.h"

#include <fmt/format.h>
#include <future>
#include <gtest/gtest.h>

namespace velith::fido2 {
namespace {

using namespace std::chrono_literals;
using namespace support;

class SecurityKeys : public testing::Test {
  protected:
    SecurityKeys() { register_commands(commands_); }

    // The answer: JSON, or a text without its quotes.
    std::string call(const std::string& name, const std::string& arguments = "{}") {
        // The name must be registered, as the result of find is dereferenced unchecked.
        auto answer = commands_.run(*commands_.find(name), name, app_, window_, arguments).text.reveal();
        // An object does not read as a string, so value_or hands back its JSON unchanged.
        return json::read<std::string>(answer).value_or(answer);
    }

    // The extra text goes in right behind the path, so it must be empty or start with a comma.
    std::string on_key(const std::string& name, const std::string& more = "") {
        return call(name, fmt::format(R"({{"devicePath":"{}"{}}})", key_.path(), more));
    }

    std::string verify(const std::string& pin) {
        return on_key("fido2_verify_pin", R"(,"pin":")" + pin + '"');
    }

    std::string generate(const std::string& more = R"(,"pin":"1234")",
                         const std::string& type = "sk-ed25519") {
        // Steps over the two-second pause between PIN entries, so that tests can generate several
        // keys in a row.
        clock_.move_by(2s);
        return call(
            "fido2_generate_key",
            fmt::format(R"({{"options":{{"devicePath":"{}","keyType":"{}"{}}}}})", key_.path(), type, more));
    }

    // Takes the JSON of a generated key; a refusal from generate does not parse and ends the test
    // at value(). Neither a path nor a PIN is passed on, so the worker has to find the key by
    // itself and a credential that needs the PIN cannot sign.
    std::string sign(const std::string& generated) {
        const auto key = json::read<GeneratedFido2Key>(generated).value();
        const auto result = sign_on_hid_worker(worker_, {key.keyHandle, "AAAA", key.applicationId}, {}, {});
        return result ? "signed" : result.error().user_message();
    }

    // The order of the members matters: the key needs the folder, and the worker needs the folder,
    // the clock and the app. Destruction runs backwards, so the app goes before the clock and the
    // key that its worker uses.
    TemporaryFolder folder_;
    SoftwareKey key_{folder_ / "blue"};
    MovedClock clock_;
    shell::App app_ = shell::App::without_windows();
    HidWorker& worker_ = app_.manage<HidWorker>(socket_bus(folder_.path()), clock_);
    shell::Window window_{nullptr};
    shell::Commands commands_;
};

TEST_F(SecurityKeys, AreListedEvenIfTheyCannotBeOpened) {
    EXPECT_EQ(on_key("fido2_check_pin_required"),
              R"({"pinSet":true,"pinRequired":true,"retriesRemaining":8,"pinLocked":false})");
    // A socket on which nobody listens.
    SoftwareKey other(folder_ / "other");
    // The second name keeps the socket file in the folder after other is pulled out. The bus still
    // lists it, but opening it fails, which gives the entry with nulls and false.
    std::filesystem::create_hard_link(other.path(), folder_ / "a");
    other.pull_out();
    EXPECT_EQ(
        call("fido2_list_devices"),
        fmt::format(
            R"([{{"path":"{0}/a","name":"a","vendorId":0,"productId":0,"serial":null,"supportsResidentKeys":false,)"
            R"("supportsUserVerification":false,"pinSet":false,"firmwareVersion":null,"aaguid":null}},)"
            R"({{"path":"{0}/blue","name":"blue","vendorId":0,"productId":0,"serial":null,"supportsResidentKeys":true,)"
            R"("supportsUserVerification":true,"pinSet":true,"firmwareVersion":"2.0","aaguid":"{1}"}}])",
            folder_.path().string(), to_hex(Bytes(16, 0xab))));

    // No tries left means locked. Without a PIN, below, there is nothing to count and the number
    // is null.
    key_.with([](Authenticator& key) { key.retries = 0; });
    EXPECT_EQ(on_key("fido2_check_pin_required"),
              R"({"pinSet":true,"pinRequired":true,"retriesRemaining":0,"pinLocked":true})");
    key_.with([](Authenticator& key) { key.pin.reset(); });
    EXPECT_EQ(on_key("fido2_check_pin_required"),
              R"({"pinSet":false,"pinRequired":false,"retriesRemaining":null,"pinLocked":false})");
    key_.pull_out();
    std::filesystem::remove(folder_ / "a");
    EXPECT_EQ(call("fido2_list_devices"), "[]");
    EXPECT_EQ(on_key("fido2_check_pin_required"),
              "Security key '" + key_.path() + "' is not connected. Please reconnect it.");
}

TEST_F(SecurityKeys, OnUsbAreListedAndOpenedWithoutAFault) {
    // What is plugged into the machine is unknown, so the list only has to be a JSON array.
    worker_.use_bus(usb_bus());
    EXPECT_TRUE(call("fido2_list_devices").starts_with('['));
    EXPECT_EQ(call("fido2_check_pin_required", R"({"devicePath":"/dev/hidraw99"})"),
              "Security key '/dev/hidraw99' is not connected. Please reconnect it.");
}

TEST_F(SecurityKeys, NeverLoseTheirLastTries) {
    // Must exist before the first PIN is sent, for the count at the end to cover them all.
    const WrittenLog log;
    const std::string too_soon = "Wait a moment before you enter the PIN again.";
    EXPECT_EQ(verify("wrong-pin"), R"({"valid":false,"retriesRemaining":7})");
    // After 1999 ms the right PIN is still turned away; one millisecond more completes the two
    // seconds.
    clock_.move_by(1999ms);
    EXPECT_EQ(verify("1234"), too_soon);
    clock_.move_by(1ms);
    EXPECT_EQ(verify("1234"), R"({"valid":true,"retriesRemaining":null})");
    // The right PIN has set the count back to 8, so four wrong ones leave 7, 6, 5 and 4. The wrong
    // PIN given to generate then leaves 3.
    for (int left = 7; left > 3; --left) {
        clock_.move_by(2s);
        EXPECT_EQ(verify("wrong-pin"), fmt::format(R"({{"valid":false,"retriesRemaining":{}}})", left));
    }
    EXPECT_EQ(generate(R"(,"pin":"wrong-pin")"),
              "Incorrect PIN. 3 attempts left before your security key blocks its PIN.");

    const std::string kept = "Your security key has only 3 PIN attempts left. velith does not use them, so "
                             "the PIN cannot get blocked; check the PIN with the key's own tool first.";
    // From here even the right PIN is held back, whether it is for checking, generating or
    // signing.
    EXPECT_EQ(verify("1234"), kept);
    EXPECT_EQ(generate(), kept);
    EXPECT_EQ(sign_on_hid_worker(worker_, {"AAAA", "AAAA", "ssh:", key_.path(), SecureString("1234")}, {}, {})
                  .error()
                  .user_message(),
              kept);
    // One wrong, one right, four wrong in the loop and one through generate make 7. The early try
    // and the three kept back never reached the key.
    EXPECT_EQ(key_.with(&Authenticator::pins_seen), 7);
    EXPECT_EQ(log.count("wrong-pin"), 0u);

    // If the number of tries cannot be read, the PIN is not sent either.
    key_.pull_out();
    EXPECT_EQ(verify("1234"),
              "Could not read how many PIN attempts your security key has left. Reconnect it and try again.");
}

TEST_F(SecurityKeys, AreNotAskedWhatIsRefusedAnyway) {
    const std::string format = "A security key PIN is 4 to 63 characters long.";
    // Length counts characters: "äöü" has 3 although it takes 6 bytes in UTF-8. The last entry is
    // a JSON escape for a zero character inside a PIN of otherwise allowed length.
    for (const std::string& pin :
         std::vector<std::string>{"", "123", "äöü", std::string(64, '1'), R"(1234\u00005)"}) {
        EXPECT_EQ(verify(pin), format) << pin;
        EXPECT_EQ(generate(R"(,"pin":")" + pin + '"'), format);
        EXPECT_EQ(call("fido2_answer_pin_prompt", R"({"sessionId":"s","promptId":1,"pin":")" + pin + "\"}"),
                  format);
    }
    for (const std::string application : {"https://x", "ssh", "SSH:", R"(ssh:\t)", R"(ssh:\u0085)"})
        EXPECT_EQ(generate(R"(,"pin":"1234","applicationId":")" + application + '"'),
                  "velith uses security keys for SSH only.");
    EXPECT_EQ(generate("", "rsa"), "Algorithm 'rsa' is not supported by this security key.");
    // All refusals above were made before a single command went to the key.
    EXPECT_EQ(key_.with(&Authenticator::commands), 0);
    // The longest PIN allowed, next to the 64 characters refused above.
    key_.with([](Authenticator& key) { key.pin = std::string(63, '1'); });
    EXPECT_EQ(verify(std::string(63, '1')), R"({"valid":true,"retriesRemaining":null})");
}

TEST_F(SecurityKeys, MakeKeysThatSshKeygenReads) {
    for (const auto [type, shown] :
         {std::pair("sk-ed25519", "ED25519-SK"), std::pair("sk-ecdsa", "ECDSA-SK")}) {
        const auto key =
            json::read<GeneratedFido2Key>(generate(R"(,"pin":"1234","comment":"me")", type)).value();
        // ssh-keygen prints the size, fingerprint, comment and type, so an independent reader
        // confirms both the line and the fingerprint. Both curves have 256-bit keys.
        EXPECT_EQ(output_of("echo '" + key.publicKey + "' | ssh-keygen -lf -"),
                  fmt::format("256 {} me ({})\n", key.fingerprint, shown));
        EXPECT_EQ(key.applicationId, "ssh:");
        EXPECT_EQ(key.deviceInfo.name, "blue");
    }
    const std::string verified = R"(,"verifyRequired":true)";
    EXPECT_EQ(generate(verified), "Your security key needs its PIN for this.");
    const auto protected_key = generate(verified + R"(,"pin":"1234")");
    EXPECT_TRUE(
        protected_key.contains(R"("isResident":false,"verifyRequired":true,"pinEnforcedByKey":true)"));
    // A key that enforces the PIN hides the credential until the PIN is verified, and sign passes
    // none, so it looks as if the credential did not exist.
    EXPECT_EQ(sign(protected_key), "This credential was not found on the connected security key.");
    // Without credential protection the wish for the PIN is kept, but the answer must say that the
    // key does not enforce it.
    key_.with([](Authenticator& key) { key.has_cred_protect = false; });
    EXPECT_TRUE(generate(verified + R"(,"pin":"1234")")
                    .contains(R"("verifyRequired":true,"pinEnforcedByKey":false)"));
    // A key without a PIN cannot serve a request that requires one, yet a plain credential still
    // works.
    key_.with([](Authenticator& key) { key.pin.reset(); });
    EXPECT_TRUE(generate(verified).starts_with("This needs your security key's PIN, but the key has none."));
    EXPECT_EQ(sign(generate("")), "signed");
}

TEST_F(SecurityKeys, KeepTwoResidentCredentialsWithOneComment) {
    const std::string options = R"(,"pin":"1234","resident":true,"comment":"me@example.com")";
    const auto first = generate(options);
    const auto second = generate(options);
    // An authenticator overwrites a resident credential that has the same application and user id.
    // The first can only sign if the two user ids differ in spite of the equal comment.
    EXPECT_EQ(sign(first), "signed");
    EXPECT_EQ(sign(second), "signed");
}

// Two keys of one make.
class Twins : public HidBus {
  public:
    // Wraps the socket bus and changes nothing but the product name, so the path is what still
    // tells the keys apart.
    explicit Twins(const std::filesystem::path& folder) : keys_(socket_bus(folder)) {}

    std::vector<HidEntry> list() override {
        auto entries = keys_->list();
        for (auto& entry : entries)
            entry.product = "Key";
        return entries;
    }

    Result<std::unique_ptr<HidConnection>, std::string> open(const std::string& path) override {
        return keys_->open(path);
    }

  private:
    std::unique_ptr<HidBus> keys_;
};

TEST_F(SecurityKeys, OfOneMakeAreToldApartWhenAPinIsAskedFor) {
    SoftwareKey other(folder_ / "other");
    const auto key =
        json::read<GeneratedFido2Key>(generate(R"(,"pin":"1234","verifyRequired":true)")).value();
    // Takes the paths already tried and returns the name shown to the user for the next key.
    const auto asked = [&](std::vector<std::string> tried) {
        return resolve_signing_device_on_hid_worker(
                   worker_, {{}, key.keyHandle, key.applicationId, true, "Key", std::move(tried)}, {})
            .value()
            .name;
    };
    EXPECT_EQ(asked({}), "blue");
    worker_.use_bus(std::make_shared<Twins>(folder_.path()));
    // Both are now called "Key", so the position in the list is added. Once the first path counts
    // as tried, the second is named.
    EXPECT_EQ(asked({}), "Key (1 of 2 plugged in)");
    EXPECT_EQ(asked({key_.path()}), "Key (2 of 2 plugged in)");
}

TEST_F(SecurityKeys, AreNotBelievedWhenTheyAnswerSomethingElse) {
    // Made before the tampering starts, so that a failure to sign comes from the changed answer
    // alone.
    const auto made = generate();
    // The data begins with the hash of the application, so one flipped bit there names another
    // one. Twenty bytes are less than the 37-byte header.
    const std::function<void(Bytes&)> faults[] = {
        [](Bytes& data) { data[0] ^= 1; }, // another application
        [](Bytes& data) { data.resize(20); },
        [](Bytes& data) { std::ranges::fill(data, 0xff); },
    };
    for (const auto& fault : faults) {
        key_.with([&](Authenticator& key) { key.tamper = fault; });
        EXPECT_EQ(generate(), "Invalid key format received from device.");
        EXPECT_EQ(sign(made), "Failed to sign with security key.");
    }
}

TEST_F(SecurityKeys, MayBePulledOutWhileTheyWaitForATouch) {
    key_.end_waits_with(SoftwareKey::not_yet);
    // generate blocks until the touch, so it runs aside while this thread watches the key.
    auto waiting = std::async([&] { return generate(); });
    // Pulling the key out earlier would test a failed opening, not an interrupted wait.
    ASSERT_TRUE(comes_true([&] { return key_.is_waiting(); }));
    key_.pull_out();
    EXPECT_EQ(waiting.get(), "Communication with security key failed. Please try again.");
    key_.plug_in();
    // The wait now ends with the status for a touch that did not come in time, and the key is
    // usable again after the break.
    key_.end_waits_with(0x2f);
    EXPECT_EQ(generate(), "You did not touch your security key in time. Try again.");
}

} // namespace
} // namespace velith::fido2
