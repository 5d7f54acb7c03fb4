/*
 * Turns a login from the vault into an authenticated connection. authenticate_session collects
 * what the login holds, as a list of signers and a pointer to the password, and parses the private
 * key if the vault has no parsed one. sign_in then offers these one at a time, and after each
 * answer picks the next step from the methods that the server still names. The answers gather in
 * one Answers record, from which refusal_of words the final failure. The kind of each error
 * decides whether a caller may retry by itself or has to ask the user.
 */
#include "ssh/auth/sign_in.h"

#include "ssh_keys/certificate.h"
#include "ssh_keys/parse.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace velith::ssh {

namespace {

using Kind = SignInError::Kind;
using SigningKeys = std::vector<std::shared_ptr<const SigningKey>>;

// The page reacts to this text and to key_not_password, so a new wording has to be matched there.
constexpr char key_and_password[] = "The host accepted the key, and asks for a password as well.";
constexpr char new_password_first[] =
    "This host wants a new password before it lets you in. Set one with ssh in "
    "a terminal of this computer, then connect again.";
constexpr char key_first[] = "This host wants an SSH key, not just a password. Edit the host to choose one.";
constexpr char other_key_first[] =
    "This host wants another SSH key or another user, and takes no password instead. Edit the host to "
    "change them.";
// Chosen when the first key offered carries an expired certificate.
constexpr char new_certificate_first[] =
    "This host wants an SSH key whose certificate hasn't expired. Add the key's file again, with the new "
    "certificate beside it.";
constexpr char more_than_password[] =
    "This host wants more than a password, and velith can't answer its \"{}\".";
constexpr char key_not_password[] = "The host accepted the key, but not the password.";
// Compared with the start of the server's message, so it can't be reworded; it also serves as the
// error's text.
constexpr char too_many_tries[] = "Too many authentication failures"; // in OpenSSH's words
constexpr char password_alone[] =
    "The host took the password without the security key, but its team takes hardware keys only.";

// Kind::lost lets a caller connect again by itself, while Kind::told stops that until the user has
// acted.
SignInError reason_of(const SshConnection& connection, const ConnectionError& error) {
    switch (error.kind) {
    case ConnectionError::Kind::cancelled:
    case ConnectionError::Kind::timed_out: return {Kind::lost, error.text};
    case ConnectionError::Kind::lost: {
        // If the server itself hung up on the login, it may lock the account when the same login comes again,
        // so the user has to decide.
        const auto loss = connection.loss();
        return {loss && loss->kind == LossKind::ClosedByHost ? Kind::told : Kind::lost, error.text};
    }
    default: return {Kind::told, error.text};
    }
}

// A server hangs up on the last try that it allows, in place of refusing it.
bool was_last_try(const SshConnection& connection) {
    // A loss without a message counts as an empty text, which doesn't match. Matching the start
    // alone allows for more words after it.
    const auto loss = connection.loss();
    return loss && loss->message.value_or("").starts_with(too_many_tries);
}

// The private key in a login, in one form for both kinds that can hold it. A security key login
// gives nothing here, since authenticate_session builds its signer separately.
std::optional<KeyLogin> key_of(const AuthMethodParams& method) {
    if (const auto* key = std::get_if<KeyLogin>(&method))
        return *key;
    const auto* identity = std::get_if<IdentityLogin>(&method);
    if (!identity || !identity->private_key)
        return std::nullopt;
    return KeyLogin{*identity->private_key, identity->passphrase, identity->certificate};
}

// The result points into `method`, so the login has to outlive its use. Null means that there is
// no password to offer.
const SecureString* password_of(const AuthMethodParams& method) {
    if (const auto* login = std::get_if<PasswordLogin>(&method))
        return &login->password;
    const auto* identity = std::get_if<IdentityLogin>(&method);
    if (identity && identity->password)
        return &*identity->password;
    const auto* security_key = std::get_if<SecurityKeyLogin>(&method);
    return security_key && security_key->password ? &*security_key->password : nullptr;
}

// The key's certificate is offered first: a server may know only the authority that signs certificates.
SigningKeys signing_keys(const keys::ParsedKey& key, const std::optional<SecureString>& certificate) {
    // The signer holds its own copy of the key, so it stays usable after the caller's parsed key
    // is gone. The flags select the signature algorithm.
    const auto sign = [key](ByteView data, std::uint32_t flags, const std::stop_token&) {
        return key.sign(key.signature_algorithm(flags), data);
    };
    SigningKeys keys;
    if (certificate) {
        auto read = keys::read_certificate(certificate->view());
        // A certificate for another key would be useless, as this key's signatures wouldn't fit
        // it. It is dropped with a warning, and the plain key is still offered.
        if (read && read->public_key.is_same_key(key.public_key()))
            keys.push_back(std::make_shared<SigningKey>(
                SigningKey{std::move(read->blob), sign, keys::has_expired(read->metadata)}));
        else
            log::warn("[SSH] The key's certificate is left out: {}",
                      read ? "it is another key's" : read.error());
    }
    // The plain key comes last and is always there, so the list is never empty: with a usable
    // certificate it has two entries, otherwise one.
    keys.push_back(std::make_shared<SigningKey>(SigningKey{key.public_blob(), sign}));
    return keys;
}

// Parses the key as a task that `stop` can end. The page is told only when there is a passphrase.
Result<keys::ParsedKey, std::string>
parse(const KeyLogin& login, const std::optional<DecryptionListener>& listener, const std::stop_token& stop) {
    const auto tell = [&](std::string_view event) {
        if (listener && login.passphrase)
            shell::App(listener->app).emit(event, KeyDecryption{listener->session_id});
    };
    tell("ssh-key-decrypt-start");
    // The task gets a copy of the login, so it refers to nothing of the caller's.
    const auto work = [login] {
        return keys::parse_private_key(login.private_key.view(), login.passphrase
                                                                     ? std::optional(login.passphrase->view())
                                                                     : std::nullopt);
    };
    auto key = tasks::result_of(work, stop);
    // Sent before the result is looked at, so that a start is followed by its end on failure and
    // cancellation too.
    tell("ssh-key-decrypt-complete");
    if (!key)
        return Fail("Cancelled");
    // Parsing can succeed on an encrypted key without its passphrase, but such a key can't sign.
    if (*key && (*key)->is_encrypted())
        return Fail("The private key is encrypted, and its passphrase is missing");
    return std::move(*key);
}

// What the server has answered to a login.
struct Answers {
    std::optional<std::vector<std::string>> methods; // that it accepts; unset until it names them
    SignInAnswer::Kind last{};
    // Empty unless the last answer refused a key or the password: is_in clears it, and sign_in
    // sets it again afterwards.
    std::string refusal;
    std::string said; // with its last answer
    // Set once a key has brought partial success, and kept for the rest of the login.
    bool has_accepted_key = false;

    // False also while the methods are unknown, so a caller that must tell the two apart checks
    // `methods` itself.
    bool takes(std::string_view method) const {
        return methods && std::ranges::find(*methods, method) != methods->end();
    }

    // Questions count as well, since the password can be given as their answer.
    bool takes_password() const { return takes("password") || takes("keyboard-interactive"); }
};

// Why nobody was let in, once there is nothing left to offer.
SignInError refusal_of(const Answers& answers, const char* wanted_key) {
    // The order of the checks matters: a server that now wants just a key gets the advice about
    // keys, whatever was refused before.
    const auto& [methods, last, refusal, said, has_accepted_key] = answers;
    if (answers.takes("publickey") && !answers.takes_password())
        return {Kind::told, wanted_key};
    // When the page gets one of these texts, it asks for a password to use together with the key.
    if (has_accepted_key && answers.takes_password())
        return {Kind::told, refusal.empty() ? key_and_password : key_not_password};
    // With this one it asks for another login, as after any refusal.
    if (last == SignInAnswer::Kind::denied && !said.empty())
        return {Kind::told, fmt::format("{}. The host said: \"{}\"", refusal, said)};
    // `methods` is set by now, because sign_in asks for them before it gives up.
    if (refusal.empty())
        return {Kind::refused,
                fmt::format("The server takes none of this login's methods ({})", fmt::join(*methods, ", "))};
    return {Kind::refused, refusal};
}

} // namespace

// Each round of the loop makes one attempt, and is_in stores its answer for the next round to
// choose by. Example: the key is refused with the methods "password", so it is kept; the password
// then brings partial success with "publickey"; the key is offered again and signs in, which gives
// Proof::key.
Result<Proof, SignInError> sign_in(SshConnection& connection,
                                   std::span<const std::shared_ptr<const SigningKey>> keys,
                                   const SecureString* password, const std::stop_token& stop,
                                   bool password_needs_key) {
    // Picked before the loop, which uses up `keys`.
    const char* wanted_key = keys.empty()                ? key_first
                             : keys.front()->has_expired ? new_certificate_first
                                                         : other_key_first;
    Answers answers;
    auto& [methods, last, refusal, said, has_accepted_key] = answers;
    // True means signed in, false means go on with the updated answers, and an error ends the
    // login at once through TRY.
    const auto is_in = [&](SshConnection::Answer<SignInAnswer> answer) -> Result<bool, SignInError> {
        if (!answer) {
            // A password that is left hasn't been refused: the server has seen keys alone.
            if (!password && was_last_try(connection))
                return Fail(SignInError{Kind::refused, too_many_tries});
            return Fail(reason_of(connection, answer.error()));
        }
        last = answer->kind;
        methods = std::move(answer->methods);
        said = std::move(answer->said);
        // An older refusal must not be blamed for a later failure: a password that brings partial
        // success wipes the key's refusal.
        refusal.clear();
        if (last == SignInAnswer::Kind::password_expired)
            return Fail(SignInError{Kind::told, new_password_first});
        if (last == SignInAnswer::Kind::asks_more)
            return Fail(SignInError{Kind::told, fmt::format(more_than_password, said)});
        return last == SignInAnswer::Kind::signed_in;
    };

    for (;;) {
        if (!keys.empty() && (!methods || answers.takes("publickey"))) {
            // The key is offered without asking for the methods first: that would cost a round trip, and a
            // refusal tells them too.
            if (TRY(is_in(connection.sign_in_with_key(keys.front(), stop))))
                return Proof::key;
            if (last == SignInAnswer::Kind::partial) {
                has_accepted_key = true;
                keys = {}; // any entry left is the same key without its certificate
            } else if (answers.takes("publickey") || methods->empty()) {
                // After a refused certificate this leaves the plain key, and after that nothing.
                keys = keys.subspan(1);
                refusal = "Public key authentication failed";
            } // else the server wants another method first, and may take the same key later
            // An empty list tells nothing about the methods. Unset, it lets the next key be
            // offered blindly, or, with no key left, makes the next branch ask.
            if (methods->empty())
                methods.reset();
        } else if (!methods) {
            // Some servers let everybody in without credentials; the others answer with their methods.
            if (TRY(is_in(connection.sign_in_with_nothing(stop))))
                return Proof::none;
        } else if (password && (has_accepted_key || !keys.empty() || !password_needs_key) &&
                   answers.takes_password()) {
            // A key that is left here is one that the server may want after the password.
            const auto* once = std::exchange(password, nullptr);
            // `password` is null already, so it can't be sent a second time, and is_in reads a
            // hang-up on this last try as a refusal. The plain password method is preferred over
            // questions.
            if (TRY(is_in(answers.takes("password") ? connection.sign_in_with_password(*once, stop)
                                                    : connection.sign_in_by_questions(*once, stop)))) {
                // Reached when the server didn't list "publickey", so the key was kept, and then
                // let the password in by itself.
                if (password_needs_key && !has_accepted_key)
                    return Fail(SignInError{Kind::told, password_alone});
                return has_accepted_key ? Proof::key : Proof::password;
            }
            if (last == SignInAnswer::Kind::denied)
                refusal = "Password authentication failed";
        } else
            return Fail(refusal_of(answers, wanted_key));
    }
}

// Prepares the signers and the password, lets sign_in do the exchange, and reports what the caller
// may want to keep or show: a freshly parsed key, and a key that was of no use.
Result<SignedIn, SignInError> authenticate_session(SshConnection& connection, const Login& login,
                                                   vault::VaultManagerState& vault,
                                                   const std::optional<DecryptionListener>& listener,
                                                   const std::stop_token& stop,
                                                   const std::optional<SecurityKeyPrompts>& prompts) {
    const auto* password = password_of(login.method);
    SigningKeys keys;
    const auto* security_key = std::get_if<SecurityKeyLogin>(&login.method);
    if (security_key) {
        // Without prompts this fails before anything is offered, even if the login also has a
        // password.
        auto signer = prompts ? security_key_signer(*security_key, *prompts)
                              : Fail(std::string("A security key needs somebody to touch it."));
        if (!signer)
            return Fail(SignInError{Kind::told, std::move(signer).error()});
        keys.push_back(std::make_shared<SigningKey>(std::move(*signer)));
    }
    SignedIn signed_in;
    std::optional<KeyFault> fault;
    if (const auto key = key_of(login.method)) {
        // A key that the vault has parsed already saves the decryption. If there is none, the key
        // is parsed here and returned in `signed_in`.
        auto known =
            login.key_entry_id ? vault::wait_for_parsed_key(vault, *login.key_entry_id, stop) : std::nullopt;
        if (!known && !stop.stop_requested()) {
            auto opened = parse(*key, listener, stop);
            if (opened)
                known = signed_in.parsed_key = std::move(*opened);
            else if (password) {
                // The password may still sign in, so a bad key is no reason to stop. Without a
                // password it is the login's error.
                log::warn("[SSH] The identity's key is left out: {}", opened.error());
                fault = KeyFault::unreadable;
            } else
                return Fail(SignInError{Kind::told, std::move(opened).error()});
        }
        // Checked after both the wait and the parsing, so that nothing is offered for a login that
        // was called off.
        if (stop.stop_requested())
            return Fail(SignInError{Kind::lost, "Cancelled"});
        if (known)
            keys = signing_keys(*known, key->certificate);
    }
    // Provisional: it counts only if the password signs in. An unreadable key leaves `keys` empty,
    // so its own fault stays.
    if (!keys.empty())
        fault = KeyFault::refused;
    const bool password_needs_key = security_key && security_key->password_needs_key;
    if (TRY(sign_in(connection, keys, password, stop, password_needs_key)) == Proof::password)
        signed_in.key_fault = fault;
    return signed_in;
}

} // namespace velith::ssh
