/*
 * Signs in to SSH servers with security keys simulated in software, and checks what the user is
 * asked, in which order, and how a login ends. The fixture makes a credential on a simulated key,
 * tells the server its public half and loads the entry "sk" and the host "h1" that uses it. A
 * login then connects, while listeners write down the PIN and touch events and answer PIN
 * questions from a queue. Those notes are shared behind a lock, since some tests log in on other
 * threads.
 */
#include "../tunnel/tunnels.h"
#include "fido2/commands/commands.h"
#include "fido2/credential.h"
#include "ssh/auth/security_key.h"
#include "ssh/tunnel/commands/open_host.h"
#include "support/software_key.h"

#include <deque>
#include <future>

namespace velith::ssh {
namespace {

using namespace std::chrono_literals;
using namespace support;
using Texts = std::vector<std::string>;

// Each look at it is two seconds after the last, unless it is told to be true.
struct HastyClock : Clock {
    // While hasty, the third look is 6 s ahead of the real clock. Afterwards the offset stays
    // where it is, so that time does not jump back when the haste ends.
    std::chrono::steady_clock::time_point monotonic() const override {
        return Clock::monotonic() + 2s * (is_hasty ? ++looks : looks.load());
    }

    std::atomic<bool> is_hasty = true;
    // Mutable, because monotonic() is const and yet counts.
    mutable std::atomic<int> looks = 0;
};

class SecurityKeyLogins : public tunnel::test::Tunnels {
  protected:
    SecurityKeyLogins() {
        fido2::register_commands(commands_);
        // A touch is announced twice, under the session's own event name and under a common one.
        // The listener copies the name, as the loop's string is gone after its turn.
        for (const std::string event : {"fido2-touch-required-s1", "fido2-touch-required"})
            subscriptions_.push_back(app_.listen(event, [this, event](const std::string& payload) {
                const auto request = json::read<fido2::TouchRequest>(payload).value();
                heard_.lock()->events.push_back(
                    fmt::format("{} {} {}", event, request.sessionId, request.deviceName));
            }));
        // Notes the question and its id, then answers with the next PIN in the queue. With an
        // empty queue the question stays open, which tests use to hold a login at this point.
        subscriptions_.push_back(app_.listen("fido2-pin-required", [this](const std::string& payload) {
            const auto question = json::read<fido2::PinQuestion>(payload).value();
            auto heard = heard_.lock();
            heard->events.push_back(
                fmt::format("PIN {} {} {}", question.sessionId, question.deviceName, *question.retries));
            heard->prompt_id = question.promptId;
            if (heard->pins.empty())
                return;
            const auto pin = heard->pins.front();
            heard->pins.pop_front();
            // answer() takes the same lock to read prompt_id, so it must be released first.
            heard.unlock();
            EXPECT_EQ(answer(question.sessionId, pin), "null");
        }));
    }

    // Makes a credential, lets the server know it, and gives it to the host "h1".
    vault::SshKey enrol(SoftwareKey& key, bool verify_required, const std::string& type = "sk-ed25519") {
        // The PIN is read from the simulated key itself, so that this also works for a key to
        // which a test gave another one.
        const fido2::Fido2KeyGenOptions options{.devicePath = key.path(),
                                                .keyType = type,
                                                .verifyRequired = {verify_required},
                                                .pin = SecureString(*key.with(&Authenticator::pin))};
        // The two value() calls unwrap two results: that of running the job on the worker, and
        // that of making the credential.
        const auto made =
            worker_.execute([&](fido2::Devices& devices) { return generate_key(devices, options); })
                .value()
                .value();
        // Appends, so that credentials enrolled earlier stay valid. The option "verify-required"
        // in front of the key makes the server insist on a PIN check and not just a touch.
        output_of(fmt::format("echo '{} {}' >> {}.pub", verify_required ? "verify-required" : "",
                              made.publicKey, server_.key_file()));
        // The device's name lets a login go straight to the right key. A test with two keys
        // removes it to have both tried.
        const vault::SshKey entry{.key_handle = made.keyHandle,
                                  .device_info = vault::Fido2DeviceInfo{made.deviceInfo.name},
                                  .verify_required = verify_required,
                                  .public_key = made.publicKey};
        load_entry("sk", entry);
        load_host("h1", host(hosts::SshHostAuthType::fido2_key));
        // Making the credential has itself used commands, a PIN and a touch; from here on the
        // counters belong to the logins.
        key.with([](Authenticator& state) { state.commands = state.pins_seen = state.touches = 0; });
        return entry;
    }

    // Password and key id are filled in whatever the type, so that tests can switch between ways
    // of signing in by the type alone.
    hosts::DecryptedSshHost host(hosts::SshHostAuthType type) {
        return {.name = "web",
                .host = "127.0.0.1",
                .port = static_cast<std::uint16_t>(server_.port()),
                .username = "anna",
                .authType = type,
                .password = SecureString("secret"),
                .fido2KeyId = "sk"};
    }

    // With these answers, in JSON, to the PIN questions.
    std::string log_in(std::deque<std::string> pins = {}, const std::string& id = "s1",
                       const std::string& host_id = "h1") {
        // Has to come before connect(), as the questions are asked and answered while that call
        // runs.
        heard_.lock()->pins = std::move(pins);
        const auto said = connect(host_id, id);
        // A reply in JSON means a session, other text is an error. The common prefix is cut off if
        // it is there; "Failed to connect: Authentication failed" has no colon at its end and
        // therefore comes back whole.
        if (!said.starts_with('{'))
            return said.substr(said.starts_with(failed_) ? failed_.size() : 0);
        // Closes the session at once, so that the next login can use the same id.
        call("ssh_disconnect", R"({"sessionId":")" + id + "\"}");
        return "signed in";
    }

    // The pin is JSON already: a quoted text, or null to cancel. The id is that of the last
    // question heard, whichever session it was for.
    std::string answer(const std::string& session_id, const std::string& pin) {
        const auto prompt_id = heard_.lock()->prompt_id;
        return call("fido2_answer_pin_prompt", fmt::format(R"({{"sessionId":"{}","promptId":{},"pin":{}}})",
                                                           session_id, prompt_id, pin));
    }

    // Empties the list too, so a later call returns just what has come since.
    Texts take_events() { return std::exchange(heard_.lock()->events, {}); }

    // Waits for exactly one such event; a second one makes it fail. The event stays in the list.
    bool hears(const std::string& event) {
        return comes_true([&] { return std::ranges::count(heard_.lock()->events, event) == 1; });
    }

    struct Heard {
        Texts events;
        std::deque<std::string> pins;
        std::uint64_t prompt_id = 0;
    };

    const std::string failed_ = "Failed to connect: Authentication failed: ";
    const std::string right_ = R"("1234")";
    // Static and not deleted, because the worker that uses it is managed by app_ of the base
    // class, which outlives the members here. All tests of a process share it, so one that sets
    // is_hasty to false has to set it back.
    static inline HastyClock& clock_ = *new HastyClock;
    TemporaryFolder keys_;
    // The worker's bus looks in the same folder, so another key made there, such as "red", is
    // found as well.
    SoftwareKey blue_{keys_ / "blue"};
    fido2::HidWorker& worker_ = app_.manage<fido2::HidWorker>(fido2::socket_bus(keys_.path()), clock_);
    Guarded<Heard> heard_{Rank::log};
    // Declared after heard_ and thus destroyed before it, as the listeners write to it.
    std::vector<shell::Subscription> subscriptions_;
    // Confirms the server's fingerprint during a login, for the session id "s1" alone.
    shell::Subscription trusting_ = app_.listen("ssh-fingerprint-question-s1", [this](const std::string&) {
        EXPECT_TRUE(attempts_.confirm_fingerprint("s1", {}, true));
    });
};

// Runs both key types with and without a PIN. The events must match exactly: one question if a PIN
// is wanted, then the two forms of a single touch request.
TEST_F(SecurityKeyLogins, TakeOneTouchAndThePinWhereItIsWanted) {
    for (const auto [type, logged] :
         {std::pair("sk-ed25519", "ED25519-SK"), std::pair("sk-ecdsa", "ECDSA-SK")})
        for (const bool with_pin : {false, true}) {
            enrol(blue_, with_pin, type);
            EXPECT_EQ(log_in({right_}), "signed in") << server_.log();
            EXPECT_TRUE(server_.logs(logged));
            Texts events{"fido2-touch-required-s1 s1 blue", "fido2-touch-required s1 blue"};
            if (with_pin)
                events.insert(events.begin(), "PIN s1 blue 8");
            EXPECT_EQ(take_events(), events);
            EXPECT_EQ(blue_.with(&Authenticator::touches), 1);
            EXPECT_LE(blue_.with(&Authenticator::commands) - 1,
                      with_pin ? 11 : 4); // the last one waits for the touch
        }
}

// Each step leaves its state to the next: the blue key stays pulled out, and the entry keeps its
// changes.
TEST_F(SecurityKeyLogins, AskNobodyInVain) {
    auto entry = enrol(blue_, true);
    // No PIN is queued and the list of events must be empty, so the login has to fail before it
    // asks for a PIN or a touch.
    const auto fails_unasked = [&](const std::string& text) {
        EXPECT_TRUE(log_in().starts_with(text)) << text;
        EXPECT_EQ(take_events(), Texts());
    };
    blue_.with([](Authenticator& key) { key.retries = 3; });
    fails_unasked("Your security key has only 3 PIN attempts left.");
    blue_.pull_out();
    fails_unasked("No FIDO2 security key detected.");
    // The red key does not hold the credential. The entry no longer demands a PIN, since otherwise
    // the key could not tell that without asking for one first.
    const SoftwareKey red(keys_ / "red");
    entry.verify_required = false;
    load_entry("sk", entry);
    fails_unasked("This credential was not found on the connected security key.");
    // Overwrites the list of public keys, so the server no longer knows this one and refuses it.
    output_of("echo > " + server_.key_file() + ".pub");
    EXPECT_EQ(log_in(), "Failed to connect: Authentication failed");
    entry.public_key = "sk-ssh-ed25519@openssh.com AAAA";
    load_entry("sk", entry);
    fails_unasked("Invalid key format received from device.");
}

TEST_F(SecurityKeyLogins, EndBeforeTheTouchWithoutTheRightPin) {
    const auto entry = enrol(blue_, true);
    EXPECT_EQ(log_in({"null"}), "Operation was cancelled.");
    // Cancelling has closed the question, so even the right PIN comes too late.
    EXPECT_EQ(answer("s1", right_), "No PIN question is open for this session");
    EXPECT_EQ(log_in({R"("9999")", right_}),
              "Incorrect PIN. 7 attempts left before your security key blocks its PIN.");
    // One question for each of the two logins: after the wrong PIN there is no second try,
    // although the right one was queued. That attempt took the count from 8 to 7, and no touch was
    // asked for.
    EXPECT_EQ(take_events(), Texts(2, "PIN s1 blue 8"));

    // The right PIN left over from the last login would otherwise answer the next question.
    heard_.lock()->pins.clear();
    // Calls the signer directly to give it a waiting time of 0 ms, so that the question runs out
    // at once.
    const SecurityKeyLogin login{*entry.key_handle, entry.public_key, "sk-ssh-ed25519@openssh.com",
                                 "ssh:", true};
    EXPECT_EQ(security_key_signer(login, {app_, "s1", 0ms})->sign(Bytes(1), 0, {}).error(),
              "No PIN was entered in time.");
    // The wrong PIN is the one that reached the key; the cancelled and the expired question sent
    // none.
    EXPECT_EQ(blue_.with(&Authenticator::pins_seen), 1);
}

// Here the credential needs no PIN but the key itself demands one, so the question has to come all
// the same.
TEST_F(SecurityKeyLogins, AskForThePinOfAKeyThatAlwaysWantsIt) {
    enrol(blue_, false);
    blue_.with([](Authenticator& key) { key.always_wants_pin = true; });
    EXPECT_EQ(log_in({right_}), "signed in");
    EXPECT_TRUE(hears("PIN s1 blue 8"));
}

TEST_F(SecurityKeyLogins, FindAHiddenCredentialOnTheSecondOfTwoKeys) {
    SoftwareKey red(keys_ / "red");
    red.with([](Authenticator& key) { key.pin = "5678"; });
    auto entry = enrol(red, true);
    // The entry names the red key, so blue is not asked and sees no PIN.
    EXPECT_EQ(log_in({R"("5678")"}), "signed in");
    EXPECT_EQ(take_events().front(), "PIN s1 red 8");
    EXPECT_EQ(blue_.with(&Authenticator::pins_seen), 0);

    // Two keys of one make have one name. The second PIN then comes too soon, and waits.
    entry.device_info.reset();
    load_entry("sk", entry);
    // One more hasty look puts 2 s between the last login and this one. After that the clock runs
    // at its real pace, so that the second PIN really has to wait.
    clock_.monotonic();
    clock_.is_hasty = false;
    EXPECT_EQ(log_in({right_, R"("5678")"}), "signed in");
    clock_.is_hasty = true;
    EXPECT_EQ(take_events(), (Texts{"PIN s1 blue 8", "PIN s1 red 8", "fido2-touch-required-s1 s1 red",
                                    "fido2-touch-required s1 red"}));
    // The right PIN, given to the key without the credential, has cost it no attempt.
    EXPECT_EQ(blue_.with(&Authenticator::retries), 8);

    // The blue key alone can tell that it lacks the credential only once it has its PIN, hence a
    // question before the error.
    red.pull_out();
    EXPECT_EQ(log_in({right_}), "This credential was not found on the connected security key.");
    EXPECT_EQ(take_events(), Texts{"PIN s1 blue 8"});
}

TEST_F(SecurityKeyLogins, SendNoPasswordWithoutTheKeyWhereATeamTakesHardwareKeysOnly) {
    enrol(blue_, false);
    load_entry("i1",
               vault::Identity{.username = "anna", .password = SecureString("secret"), .ssh_key_id = "sk"});
    // Without keyboard-interactive questions the servers are left with the methods named below.
    // The comma in AuthenticationMethods demands both, in the order given.
    const std::string no_questions = "KbdInteractiveAuthentication no\n";
    const SshServer key_first(no_questions + "AuthenticationMethods publickey,password");
    const SshServer password_first(no_questions + "AuthenticationMethods password,publickey");
    const SshServer takes_no_key(no_questions + "PubkeyAuthentication no");
    for (const auto* server : {&key_first, &password_first})
        output_of("cp " + server_.key_file() + ".pub " + server->key_file() + ".pub");
    // The host itself has no way to sign in; the identity "i1", passed as an override, brings both
    // a password and the security key. The team ids are those that take hardware keys only.
    const auto log_in_at = [&](const SshServer& server, const std::string& team_ids) {
        auto of_team = host(hosts::SshHostAuthType::none);
        of_team.port = static_cast<std::uint16_t>(server.port());
        of_team.teamId = "t1";
        load_host("h1", of_team);
        const auto said =
            connect("h1", "s1", R"(,"overrideIdentityId":"i1","hardwareKeyTeamIds":[)" + team_ids + "]");
        call("ssh_disconnect", R"({"sessionId":"s1"})");
        return said.starts_with('{') ? "signed in" : said;
    };
    EXPECT_EQ(log_in_at(key_first, R"("t1")"), "signed in");
    EXPECT_EQ(log_in_at(password_first, R"("t1")"), "signed in");
    // The password alone opens this server, and the login must fail nevertheless, because the key
    // was not used.
    EXPECT_EQ(log_in_at(takes_no_key, R"("t1")"),
              failed_ +
                  "The host took the password without the security key, but its team takes hardware keys "
                  "only.");
    // The server now knows no key. Where the team is not listed the password still signs in; where
    // it is, the login fails.
    output_of("echo > " + server_.key_file() + ".pub");
    EXPECT_EQ(log_in_at(server_, ""), "signed in");
    EXPECT_EQ(log_in_at(server_, R"("t1")"), "Failed to connect: Authentication failed");
}

TEST_F(SecurityKeyLogins, TakeTurnsAndWithdrawTheirQuestion) {
    enrol(blue_, true);
    // No PIN is queued, so this login stays at its open question and keeps the key busy.
    auto first = std::async([&] { return log_in(); });
    ASSERT_TRUE(hears("PIN s1 blue 8"));
    // Tells when the second login has got past the server's verification, so that the wait below
    // measures its turn at the key and not the connecting.
    tasks::Event is_verified;
    const auto progress = app_.listen("ssh-jump-progress", [&](const std::string& step) {
        if (step.contains("verified"))
            is_verified.set();
    });
    auto second = std::async([&] { return log_in({}, "s2"); });
    is_verified.wait();
    EXPECT_EQ(second.wait_for(300ms), std::future_status::timeout);
    EXPECT_EQ(take_events(), Texts{"PIN s1 blue 8"});

    // Withdraws the first question and frees the key, whereupon the second login asks its own. The
    // late answer for s1 must not reach it, though it carries the id of that newer question.
    call("ssh_cancel_connection", R"({"connectionId":"s1"})");
    EXPECT_EQ(first.get(), "Connection cancelled");
    ASSERT_TRUE(hears("PIN s2 blue 8"));
    EXPECT_EQ(answer("s1", right_), "No PIN question is open for this session");

    // Another account signing in ends the login that is still waiting for a PIN.
    sign_in("u2");
    EXPECT_EQ(second.get(), "Connection cancelled");
    // An answer with another id changes nothing, and tells whether a question is open.
    heard_.lock()->prompt_id = 0;
    EXPECT_TRUE(
        comes_true([&] { return answer("s2", right_) == "No PIN question is open for this session"; }));
    EXPECT_EQ(blue_.with(&Authenticator::pins_seen), 0);
}

TEST_F(SecurityKeyLogins, EndWhenTheKeyIsPulledOutOrTheyAreCancelledAtTheTouch) {
    enrol(blue_, false);
    // Keeps the key waiting for its touch, so that the test can step in at that moment.
    blue_.end_waits_with(SoftwareKey::not_yet);
    auto login = std::async([&] { return log_in(); });
    ASSERT_TRUE(comes_true([&] { return blue_.is_waiting(); }));
    blue_.pull_out();
    EXPECT_EQ(login.get(), "Communication with security key failed. Please try again.");

    blue_.plug_in();
    login = std::async([&] { return log_in(); });
    ASSERT_TRUE(comes_true([&] { return blue_.is_waiting(); }));
    call("ssh_cancel_connection", R"({"connectionId":"s1"})");
    EXPECT_EQ(login.get(), "Connection cancelled");
    // Lets touches succeed again. The login after it shows that the cancelled wait has not left
    // the key occupied.
    blue_.end_waits_with(0);
    EXPECT_EQ(log_in(), "signed in");
}

TEST_F(SecurityKeyLogins, ServeJumpHostsAndForwardsButNothingThatReconnectsByItself) {
    enrol(blue_, false);
    // Signs in with a password itself but is reached through h1, so connecting to it still takes a
    // touch.
    auto behind = host(hosts::SshHostAuthType::password);
    behind.name = "behind";
    behind.jumpHostIds = {"h1"};
    load_host("h2", behind);
    EXPECT_EQ(log_in({}, "s1", "h2"), "signed in");

    const int port = free_port();
    start("h1", forward("f", port));
    EXPECT_EQ(tunnel::test::echo_through(port), "hello");
    // A forward has no terminal session; its touch request carries the host's id instead.
    EXPECT_TRUE(hears("fido2-touch-required h1 blue"));

    // Neither may be reopened unattended: h1 uses the key itself, and h2 needs it for its jump
    // host. The error names the host that was asked for.
    for (const auto [id, name] : {std::pair("h1", "web"), std::pair("h2", "behind")}) {
        const auto failure =
            tunnel::reopener(app_, {{}, id}, sessions_.owner_epoch())(find_destination(app_, id).value(), {})
                .error();
        EXPECT_EQ(failure.text,
                  fmt::format(
                      "\"{}\" signs in with a FIDO2 security key, which needs a touch. Connect to it again.",
                      name));
        EXPECT_TRUE(failure.needs_user);
    }
    // One touch for the login through h1 and one for the forward; the reopeners caused none.
    EXPECT_EQ(blue_.with(&Authenticator::touches), 2);
}

} // namespace
} // namespace velith::ssh
