#pragma once

#include "crypto/types.h"
#include "utils/json.h"
#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string>

namespace velith::crypto {

// A hash of the account's id, which names its files without revealing the id.
std::string account_file_stem(std::string_view account_id);

struct SealedFileError {
    enum class Kind : std::uint8_t {
        not_read,   // the file may be intact, so it must not be overwritten
        not_opened, // another account's, another device's, damaged, or of another format
    };
    Kind kind;
    std::string text; // for the log
};

// Small records of one account on this device: JSON, sealed under a key of the device. Each store of such
// files has its own instance, and its `aad` binds a file to the account.
class SealedFiles {
  public:
    // `member` names the payload in the JSON, `version` is the one that is written and accepted.
    SealedFiles(ByteView device_subkey, std::string_view label, std::string_view member,
                std::uint32_t version);

    // Gives nothing when the file doesn't exist.
    template <class T>
    Result<std::optional<T>, SealedFileError> load(const std::filesystem::path& path,
                                                   std::string_view aad) const {
        const auto file = TRY(read(path));
        if (!file)
            return std::nullopt;
        auto payload = open<T>(as_bytes(*file), aad);
        if (!payload)
            return Fail(SealedFileError{SealedFileError::Kind::not_opened, std::move(payload).error()});
        return std::move(*payload);
    }

    template <class T>
    Result<T, std::string> open(ByteView file, std::string_view aad) const {
        return json::read<T>(TRY(open_payload(file, aad)).view());
    }

    template <class T>
    Result<void, std::string> save(const std::filesystem::path& path, std::string_view aad,
                                   const T& payload) const {
        return save_payload(path, aad, json::to_secret_text(payload));
    }

  private:
    static Result<std::optional<std::string>, SealedFileError> read(const std::filesystem::path& path);
    Result<SecureString, std::string> open_payload(ByteView file, std::string_view aad) const;
    Result<void, std::string> save_payload(const std::filesystem::path& path, std::string_view aad,
                                           std::string_view payload) const;

    SecureBytes key_;
    std::string_view member_;
    std::uint32_t version_;
};

} // namespace velith::crypto
