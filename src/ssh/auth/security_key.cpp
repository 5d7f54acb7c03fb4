#include "ssh/auth/security_key.h"

#include "fido2/pin_prompt.h"
#include "fido2/signing.h"
#include "fido2/sk_signature.h"
#include "fido2/types.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::ssh {

namespace {

using fido2::Fido2Error;
using fido2::Fido2SignResult;
using fido2::SigningDevice;

// Held by the one login that may use security keys at a time: the questions and touches of two logins would
// mix, and some would run out of time unseen.
auto& turn = *new Guarded<std::monostate>(Rank::security_key_turn);

template <class T>
bool ended_in(const Result<T, Fido2Error>& result, Fido2Error::Kind kind) {
    return !result && result.error().kind() == kind;
}

// One signature, from finding the key to the touch.
class Signing {
  public:
    Signing(const SecurityKeyLogin& login, const SecurityKeyPrompts& prompts, ByteView data,
            std::stop_token stop)
        : login_(login), prompts_(prompts), worker_(*prompts.app.state<fido2::HidWorker>()), data_(data),
          stop_(std::move(stop)) {}

    Result<Bytes, Fido2Error> run() {
        const auto own_turn = turn.lock(stop_);
        if (!own_turn)
            return Fail(Fido2Error::UserCancelled());
        const auto result = TRY(with_any_key());
        return fido2::encode_sk_signature(login_.key_type, base64::decode(result.signature).value_or(Bytes()),
                                          result.flags, result.counter);
    }

  private:
    // Of several connected security keys, only the PIN tells which one holds a protected credential, so they
    // are tried one after the other.
    Result<Fido2SignResult, Fido2Error> with_any_key() {
        fido2::CredentialSearch search{
            {}, login_.key_handle, login_.application_id, login_.verify_required, login_.device_name};
        for (;;) {
            const auto key = TRY(fido2::resolve_signing_device_on_hid_worker(worker_, search, stop_));
            auto result = with_key(key);
            if (!ended_in(result, Fido2Error::Kind::CredentialNotFound))
                return result;
            search.tried.push_back(key.path);
        }
    }

    Result<Fido2SignResult, Fido2Error> with_key(const SigningDevice& key) {
        // Some security keys want their PIN also for a credential that doesn't require it.
        if (!login_.verify_required)
            if (auto result = sign(key, {}); !ended_in(result, Fido2Error::Kind::PinRequired))
                return result;
        const auto pin = TRY(ask_for_pin(key));
        if (auto result = sign(key, pin); !ended_in(result, Fido2Error::Kind::PinAttemptTooSoon))
            return result;
        // velith held the PIN back, since the last attempt was too recent: the key hasn't seen it yet.
        tasks::wait_for(stop_, worker_.pin_guard().time_to_wait());
        return sign(key, pin);
    }

    Result<SecureString, Fido2Error> ask_for_pin(const SigningDevice& key) {
        if (!key.pin_set)
            return Fail(Fido2Error::PinNotSet());
        const auto retries =
            fido2::pin_retries_on_hid_worker(worker_, key.path, stop_).value_or(std::nullopt);
        TRY(fido2::check_pin_retries(retries));
        auto prompt = fido2::PROMPTS.arm(prompts_.session_id);
        shell::App(prompts_.app)
            .emit("fido2-pin-required",
                  fido2::PinQuestion{prompts_.session_id, prompt.id(), key.name, retries});
        return prompt.answer(stop_, std::chrono::steady_clock::now() + prompts_.pin_timeout);
    }

    Result<Fido2SignResult, Fido2Error> sign(const SigningDevice& key, std::optional<SecureString> pin) {
        // The worker's job can't be called back once it is posted, and the key would blink for nobody.
        if (stop_.stop_requested())
            return Fail(Fido2Error::UserCancelled());
        return fido2::sign_on_hid_worker(worker_,
                                         {login_.key_handle, base64::encode(data_), login_.application_id,
                                          key.path, std::move(pin), login_.verify_required},
                                         {prompts_.app, prompts_.session_id, key.name}, stop_);
    }

    const SecurityKeyLogin& login_;
    const SecurityKeyPrompts& prompts_;
    fido2::HidWorker& worker_;
    ByteView data_;
    std::stop_token stop_;
};

auto told(const Fido2Error& error) {
    log::warn("[FIDO2] No signature for the login: {}", error.display());
    return Fail(error.user_message());
}

} // namespace

Result<SigningKey, std::string> security_key_signer(const SecurityKeyLogin& login,
                                                    const SecurityKeyPrompts& prompts) {
    const auto public_key = keys::PublicKey::from_line(login.public_key_line);
    if (!public_key || login.application_id.empty())
        return told(Fido2Error::KeyFormatError(public_key ? "Missing application ID" : public_key.error()));
    return SigningKey{
        public_key->blob(),
        [login, prompts](ByteView data, std::uint32_t, std::stop_token stop) -> Result<Bytes, std::string> {
            auto signature = Signing(login, prompts, data, stop).run();
            if (!signature)
                return told(stop.stop_requested() ? Fido2Error::UserCancelled() : signature.error());
            return std::move(*signature);
        }};
}

} // namespace velith::ssh
