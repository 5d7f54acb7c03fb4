#pragma once

#include "error/io_error.h"
#include "utils/bytes.h"
#include "utils/descriptor.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/tasks.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

// Signing over the SSH agent protocol (draft-miller-ssh-agent).
namespace velith::ssh {

// A key that signs a login. A key in memory and a security key answer in the same way. The protocol library
// could sign with the former by itself, which would save a round trip, but it leaves copies of private keys
// behind.
struct SigningKey {
    Bytes public_blob; // of the key or its certificate
    // flags: 2 and 4 ask an RSA key for SHA-256 and SHA-512. Gives the SSH signature blob. May take minutes.
    std::function<Result<Bytes, std::string>(std::span<const std::uint8_t> data, std::uint32_t flags,
                                             std::stop_token stop)>
        sign;
    bool has_expired = false; // as its certificate tells
};

// Answers the protocol library as an SSH agent would, with one key at a time.
class Signer {
  public:
    static Result<std::shared_ptr<Signer>, IoError> start();
    ~Signer();

    // The library's end of the socket pair; it can be taken once.
    int take_library_end();
    void set_key(std::shared_ptr<const SigningKey> key);
    // Takes the error with which the key last failed to sign.
    std::optional<std::string> take_failure();
    // Lets the library's thread go on at once, even while a signature waits for a person.
    void cancel();

  private:
    struct State {
        std::shared_ptr<const SigningKey> key;
        std::optional<std::string> failure;
    };

    Signer(Descriptor library_end, Descriptor own_end);

    void serve(const std::stop_token& stop);
    Bytes answer(ByteView request, const std::stop_token& stop);

    Descriptor library_end_;
    Descriptor own_end_;
    Guarded<State> state_{Rank::ssh_connection};
    tasks::Task task_;
};

} // namespace velith::ssh
