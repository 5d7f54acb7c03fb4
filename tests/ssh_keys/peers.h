#pragma once

#include "crypto/primitives.h"
#include "ssh_keys/armour.h"
#include "ssh_keys/key.h"
#include "ssh_keys/wire.h"
#include "support/command.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>

// What the programs that people have say of keys and signatures.
namespace velith::ssh::keys::test {

using support::output_of;

inline std::string fingerprint_by_ssh_keygen(const std::filesystem::path& file) {
    const auto line = output_of("ssh-keygen -l -f " + file.string());
    return line.substr(line.find("SHA256:"), 50);
}

// The same container, asking for another number of rounds: they stand behind the salt, at the same place in
// every encrypted key.
inline std::string with_rounds(std::string_view text, std::uint16_t rounds) {
    auto container = *read_armour(text, openssh_label);
    container[65] = rounds >> 8;
    container[66] = rounds & 0xff;
    return write_armour(container, openssh_label).reveal();
}

// Has ssh-keygen check a signature that the key makes.
inline void expect_signs(const ParsedKey& key, std::string_view algorithm,
                         const support::TemporaryFolder& folder) {
    SCOPED_TRACE(algorithm);
    const std::string message = "the message";
    const auto frame = [&](auto fill) {
        Bytes bytes;
        wire::put(bytes, as_bytes("SSHSIG"));
        fill(bytes);
        return bytes;
    };
    const auto put_setting = [](Bytes& bytes) {
        for (const std::string_view text : {"test", "", "sha256"})
            wire::put_string(bytes, text);
    };
    const auto signature = key.sign(algorithm, frame([&](Bytes& bytes) {
                                        put_setting(bytes);
                                        wire::put_string(bytes, crypto::sha256(as_bytes(message)));
                                    }));
    ASSERT_TRUE(signature) << signature.error();
    const auto file = frame([&](Bytes& bytes) {
        wire::put_number<std::uint32_t>(bytes, 1);
        wire::put_string(bytes, key.public_blob());
        put_setting(bytes);
        wire::put_string(bytes, *signature);
    });
    ASSERT_TRUE(replace_file(folder / "message.sig", write_armour(file, "SSH SIGNATURE").view()));
    ASSERT_TRUE(replace_file(folder / "message", message));
    const auto verdict =
        support::run("ssh-keygen -Y check-novalidate -n test -s " + (folder / "message.sig").string() + " <" +
                     (folder / "message").string());
    EXPECT_EQ(verdict.status, 0) << verdict.output;
    EXPECT_NE(verdict.output.find(key.public_key().fingerprint()), std::string::npos) << verdict.output;
}

} // namespace velith::ssh::keys::test
