/*
 * Plays a security key in memory. answer() takes the first byte of a request as the command,
 * decodes the CBOR behind it and passes it on as an Item, through which the command methods look
 * up their arguments; they give back CBOR or one status byte. Key, token, credentials and counter
 * live as long as the object: client_pin hands out the token under a secret from the key
 * agreement, verify() checks later requests against it, and get_assertion finds what
 * make_credential kept.
 */
#pragma once

#include "crypto/primitives.h"
#include "fido2/cbor.h"
#include "support/cbor_writer.h"

#include <functional>
#include <memory>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <optional>

namespace velith::support {

// What a security key does with the commands of CTAP 2.0: getInfo, clientPin with protocol one,
// makeCredential and getAssertion.
class Authenticator {
  public:
    // Without a value, client_pin gives out no token and make_credential asks for no proof.
    std::optional<std::string> pin = "1234";
    int retries = 8;
    bool has_cred_protect = true;
    bool has_ed25519 = true;
    bool always_wants_pin = false;                              // for a signature with a touch
    std::function<void(Bytes& authenticator_data)> tamper = {}; // with what a touch releases

    int commands = 0;
    int pins_seen = 0;
    int touches = 0;

    // The status, and the answer's CBOR behind it. `touch` waits, and gives a status too.
    Bytes answer(ByteView request, const std::function<std::uint8_t()>& touch) {
        ++commands;
        // The request needs at least its command byte. If what follows can't be decoded, the
        // arguments are absent and read as empty bytes, zeros and defaults.
        const auto decoded = fido2::cbor::decode(request.subspan(1));
        const Item arguments{decoded ? &decoded->value : nullptr};
        const auto reply = request[0] == 1   ? make_credential(arguments, touch)
                           : request[0] == 2 ? get_assertion(arguments, touch)
                           : request[0] == 4 ? get_info()
                           : request[0] == 6 ? client_pin(arguments)
                                             : refuse(0x01);
        return reply ? cbor::joined({{0}, *reply}) : Bytes{reply.error()};
    }

  private:
    using Reply = Result<Bytes, std::uint8_t>;
    using Key = std::shared_ptr<EVP_PKEY>;

    // A part of a request, which may be absent.
    struct Item {
        // Points into the decoded request, so an Item must not outlive answer(). A lookup in an
        // absent part gives an absent part again, which lets chains of lookups run without checks.
        const fido2::cbor::Value* value;

        Item operator[](int key) const {
            // A text key with content has bytes, so it can't pass for a number.
            return find([&](const auto& own) { return own.bytes.empty() && own.integer == key; });
        }

        Item operator[](std::string_view key) const {
            return find([&](const auto& own) { return as_text(own.bytes) == key; });
        }

        Item first() const { return {value && !value->items.empty() ? &value->items[0] : nullptr}; }

        Bytes bytes() const { return value ? value->bytes : Bytes(); }

        int number() const { return value ? static_cast<int>(value->integer) : 0; }

        // 21 is the simple value for true, as cbor::boolean writes it.
        bool flag(bool otherwise) const { return value ? value->integer == 21 : otherwise; }

        Item find(const auto& is_key) const {
            // Keys and values alternate: the value for the key at i is at i + 1. The first match
            // wins, and a last key without a value is skipped.
            for (std::size_t i = 0; value && i + 1 < value->items.size(); i += 2)
                if (is_key(value->items[i]))
                    return {&value->items[i + 1]};
            return {};
        }
    };

    struct Credential {
        Bytes id;
        Bytes application;
        Key key;
        bool is_protected;
        std::optional<Bytes> resident_user;
    };

    static std::unexpected<std::uint8_t> refuse(std::uint8_t status) { return std::unexpected(status); }

    Reply get_info() const {
        using namespace cbor;
        return map({integer(1), array({text("FIDO_2_0")}), integer(2),
                    array({text(has_cred_protect ? "credProtect" : "hmac-secret")}), integer(3),
                    bytes(Bytes(16, 0xab)), integer(4),
                    map({text("rk"), boolean(true), text("clientPin"), boolean(pin.has_value())}), integer(6),
                    array({integer(1)})});
    }

    Reply client_pin(Item arguments) {
        using namespace cbor;
        if (arguments[2].number() == 1)
            return map({integer(3), integer(retries)});
        if (arguments[2].number() == 2)
            return map({integer(1), cose(agreement_key_, -25)});
        // Any other subcommand ends up here, as a request for the token.
        if (!pin)
            return refuse(0x35);
        if (retries == 0)
            return refuse(0x32);
        ++pins_seen;
        const auto secret = shared_secret(arguments[3]);
        const auto hash = crypto::sha256(as_bytes(*pin));
        // Equal key, vector and text give equal ciphertext, so nothing has to be decrypted.
        // Starting from 8, a first wrong PIN leaves 7 and gives 0x31; the eighth in a row leaves 0
        // and gives 0x32, and later tries are refused before the comparison.
        if (encrypt(secret, std::span(hash).first(16)) != arguments[6].bytes())
            return refuse(--retries == 0 ? 0x32 : 0x31);
        retries = 8;
        return map({integer(2), bytes(encrypt(secret, token_))});
    }

    // The flag "user verified", if the request is authenticated with the PIN's token.
    Result<std::uint8_t, std::uint8_t> verify(Item proof, Item client_data_hash) const {
        // A missing proof is no error here: the caller decides whether it can go on without one. A
        // wrong proof ends the request.
        if (!proof.value)
            return 0;
        const auto mac = crypto::hmac_sha256(token_, client_data_hash.bytes());
        if (!std::ranges::equal(std::span(mac).first(16), proof.bytes()))
            return refuse(0x33);
        return 0x04;
    }

    Result<void, std::uint8_t> wait_for(const std::function<std::uint8_t()>& touch) {
        // Zero means touched; any other status becomes the answer, and the touch isn't counted.
        if (const auto status = touch())
            return refuse(status);
        ++touches;
        return {};
    }

    Reply make_credential(Item arguments, const std::function<std::uint8_t()>& touch) {
        using namespace cbor;
        // Only the first algorithm offered is looked at: -8 gets an Ed25519 key, any other number
        // one on P-256.
        const int algorithm = arguments[4].first()["alg"].number();
        const auto user = arguments[3]["id"].bytes();
        if (user.empty())
            return refuse(0x14);
        if (algorithm == -8 && !has_ed25519)
            return refuse(0x26);
        const auto verified = TRY(verify(arguments[8], arguments[1]));
        if (pin && !verified)
            return refuse(0x36);
        // The refusals above come first, so they cost no touch, and a failed touch leaves nothing
        // stored.
        TRY(wait_for(touch));
        const Credential made{crypto::generate_random_bytes(48), arguments[2]["id"].bytes(),
                              new_key(algorithm == -8), arguments[6]["credProtect"].number() == 3,
                              arguments[7]["rk"].flag(false) ? std::optional(user) : std::nullopt};
        // A new resident credential replaces the one with the same user and application. Without a
        // resident user it replaces nothing.
        std::erase_if(credentials_, [&](const Credential& old) {
            return made.resident_user && old.resident_user == made.resident_user &&
                   old.application == made.application;
        });
        credentials_.push_back(made);
        // {0, 48} is the length of the id in two bytes and must agree with the 48 random bytes
        // above. With a verified PIN the flags are 0x41 | 0x04 = 0x45.
        auto data = joined(
            {header(made, 0x41 | verified), Bytes(16, 0xab), {0, 48}, made.id, cose(made.key, algorithm)});
        if (tamper)
            tamper(data);
        return map({integer(1), text("none"), integer(2), bytes(data), integer(3), map({})});
    }

    Reply get_assertion(Item arguments, const std::function<std::uint8_t()>& touch) {
        using namespace cbor;
        const auto verified = TRY(verify(arguments[6], arguments[2]));
        // If the request turns this off, always_wants_pin, the touch and tamper are all passed
        // over.
        const bool needs_touch = arguments[5]["up"].flag(true);
        if (needs_touch && always_wants_pin && !verified)
            return refuse(0x36);
        const auto found =
            std::ranges::find(credentials_, arguments[3].first()["id"].bytes(), &Credential::id);
        // The three cases share one status, so the answer doesn't tell a protected credential from
        // an unknown one.
        if (found == credentials_.end() || found->application != arguments[1].bytes() ||
            (found->is_protected && !verified))
            return refuse(0x2e);
        if (needs_touch)
            TRY(wait_for(touch));
        auto data = header(*found, verified | needs_touch);
        // Comes before signing, so the changed data still carries a matching signature.
        if (needs_touch && tamper)
            tamper(data);
        return map({integer(1), map({text("id"), bytes(found->id), text("type"), text("public-key")}),
                    integer(2), bytes(data), integer(3),
                    bytes(sign(found->key, joined({data, arguments[2].bytes()})))});
    }

    Bytes header(const Credential& credential, int flags) {
        Bytes data;
        ssh::wire::put(data, crypto::sha256(credential.application));
        data.push_back(static_cast<std::uint8_t>(flags));
        // One counter serves all credentials and is raised before use: the first header carries 1.
        ssh::wire::put_number(data, ++counter_);
        return data;
    }

    static Key new_key(bool is_ed25519) {
        return {is_ed25519 ? EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519") : EVP_EC_gen("P-256"),
                EVP_PKEY_free};
    }

    static Bytes cose(const Key& key, int algorithm) {
        using namespace cbor;
        // Holds an uncompressed P-256 point: the byte 4, then x and y with 32 bytes each, hence
        // the offsets 1 and 33. An Ed25519 key fills only the first 32.
        std::uint8_t point[65];
        EVP_PKEY_get_octet_string_param(key.get(), "pub", point, sizeof point, nullptr);
        if (algorithm == -8)
            return map({integer(1), integer(1), integer(3), integer(-8), integer(-1), integer(6), integer(-2),
                        bytes({point, 32})});
        return map({integer(1), integer(2), integer(3), integer(algorithm), integer(-1), integer(1),
                    integer(-2), bytes({point + 1, 32}), integer(-3), bytes({point + 33, 32})});
    }

    static Bytes sign(const Key& key, ByteView message) {
        const std::shared_ptr<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        // Ed25519 hashes by itself and accepts no digest here.
        EVP_DigestSignInit(context.get(), nullptr, EVP_PKEY_is_a(key.get(), "EC") ? EVP_sha256() : nullptr,
                           nullptr, key.get());
        // Room for either kind: Ed25519 gives 64 bytes, ECDSA on P-256 up to 72 in DER. The real
        // size is known only after signing.
        Bytes signature(80);
        auto size = signature.size();
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size());
        signature.resize(size);
        return signature;
    }

    crypto::Digest shared_secret(Item peer_key) const {
        const auto point = cbor::joined({{4}, peer_key[-2].bytes(), peer_key[-3].bytes()});
        const Key peer(EVP_PKEY_new(), EVP_PKEY_free);
        // The empty key must know its curve before it can take an encoded point.
        EVP_PKEY_copy_parameters(peer.get(), agreement_key_.get());
        EVP_PKEY_set1_encoded_public_key(peer.get(), point.data(), point.size());
        const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(agreement_key_.get(), nullptr),
                                                    EVP_PKEY_CTX_free);
        EVP_PKEY_derive_init(context.get());
        EVP_PKEY_derive_set_peer(context.get(), peer.get());
        Bytes x(32);
        auto size = x.size();
        EVP_PKEY_derive(context.get(), x.data(), &size);
        return crypto::sha256(x);
    }

    // Whole blocks only.
    static Bytes encrypt(const crypto::Digest& secret, ByteView plain) {
        const std::shared_ptr<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
        const std::uint8_t iv[16] = {};
        EVP_EncryptInit(context.get(), EVP_aes_256_cbc(), secret.data(), iv);
        Bytes encrypted(plain.size());
        int size = 0;
        // Without a final call there is no padding, so 16 bytes of hash or 32 of token give just
        // as many encrypted.
        EVP_EncryptUpdate(context.get(), encrypted.data(), &size, plain.data(),
                          static_cast<int>(plain.size()));
        return encrypted;
    }

    // Must stay the same between sending its public half and deriving the secret, or the two sides
    // would disagree.
    Key agreement_key_ = new_key(false);
    Bytes token_ = crypto::generate_random_bytes(32);
    std::vector<Credential> credentials_;
    std::uint32_t counter_ = 0;
};

} // namespace velith::support
