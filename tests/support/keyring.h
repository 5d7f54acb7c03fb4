#pragma once

#include "keychain/keychain.h"

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace velith::support {

// A keyring in memory, in place of the desktop's while it lives.
class MemoryKeyring {
  public:
    MemoryKeyring() { restart(); }

    MemoryKeyring(const MemoryKeyring&) = delete;

    ~MemoryKeyring() { keychain::use_secret_store(keychain::secret_service()); }

    // What the next start of the program finds is what was stored.
    void restart() {
        keychain::use_secret_store({
            [this](const auto& service, const auto& account) { return load(service + " " + account); },
            [this](const auto& service, const auto& account, ByteView secret) {
                return store(service + " " + account, secret);
            },
            [this](const auto& service, const auto& account) { return remove(service + " " + account); },
        });
    }

    std::map<std::string, std::string> items; // by service and account, with a blank between
    std::optional<std::string> refusal;       // while it is set, every call fails with it
    std::function<void()> while_loading = [] {};
    int loads = 0;
    int changes = 0;

    std::string& document() { return items["com.velith.vault vault"]; }

  private:
    Result<std::optional<crypto::SecureBytes>, std::string> load(const std::string& name) {
        ++loads;
        while_loading();
        if (refusal)
            return Fail(*refusal);
        const auto item = items.find(name);
        if (item == items.end())
            return std::nullopt;
        return crypto::SecureBytes(as_bytes(item->second));
    }

    Result<void, std::string> store(const std::string& name, ByteView secret) {
        ++changes;
        if (refusal)
            return Fail(*refusal);
        items[name] = as_text(secret);
        return {};
    }

    Result<void, std::string> remove(const std::string& name) {
        ++changes;
        if (refusal)
            return Fail(*refusal);
        if (!items.erase(name))
            return Fail(std::string("Secret not found"));
        return {};
    }
};

} // namespace velith::support
