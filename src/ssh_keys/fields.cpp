/*
 * Writes a key's private fields as SSH wire strings and cuts them out of a longer run of bytes.
 * take_fields can't tell the end of the fields from the bytes alone, so it walks them by the
 * counts in the algorithm's entry.
 */
#include "ssh_keys/fields.h"

#include "crypto/ed25519.h"
#include "ssh_keys/algorithm.h"

namespace velith::ssh::keys {

crypto::SecureBytes make_fields(std::string_view algorithm, std::initializer_list<ByteView> strings) {
    crypto::SecureBytes fields;
    wire::put_string(fields, algorithm);
    for (const auto string : strings)
        wire::put_string(fields, string);
    return fields;
}

crypto::SecureBytes make_ed25519_fields(crypto::KeyView seed) {
    const auto public_key = crypto::SigningKey(seed).public_key();
    // The secret string is the seed with the public key after it, 32 + 32 = 64 bytes.
    crypto::SecureBytes secret{ByteView(seed)};
    wire::put(secret, public_key);
    return make_fields("ssh-ed25519", {public_key, secret});
}

ByteView take_fields(wire::Reader& reader) {
    const auto all = reader.rest();
    const auto* algorithm = find_algorithm(reader.text());
    if (!algorithm)
        return {};
    for (int i = 0; i < algorithm->private_strings; ++i)
        reader.string();
    if (algorithm->is_security_key) {
        reader.number<std::uint8_t>();
        reader.string();
        reader.string();
    }
    // The length is what the reader has used up: with 300 bytes before and 120 after, the fields
    // are the first 180. The result is a view, so the reader's bytes must outlive it.
    return reader.failed() ? ByteView() : all.first(all.size() - reader.rest().size());
}

} // namespace velith::ssh::keys
