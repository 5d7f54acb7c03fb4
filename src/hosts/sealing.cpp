#include "hosts/sealing.h"

#include "crypto/decode_exact.h"
#include "crypto/workspace_binding.h"
#include "hosts/payload.h"
#include "key_manager/same_owner.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::hosts {

namespace {

template <class T>
Result<T, std::string> with_prefix(std::string_view prefix, Result<T, CryptoError> result) {
    if (!result)
        return Fail(fmt::format("{}: {}", prefix, result.error().display()));
    return std::move(*result);
}

Result<DecryptedSshHost*, std::string> find_in_scope(HostManager& hosts, const SealRequest& request,
                                                     const SealWords& words) {
    auto* host = hosts.find(request.host_id);
    if (!host) {
        log::error("{}: Host not found in cache: {}", words.caller, request.host_id);
        return Fail(fmt::format("Host not found in cache: {}{}", request.host_id, words.not_found_advice));
    }
    if (host->teamId != request.team_id) {
        log::warn("[HostManager] requested scope {} is not the host's {} - refusing to seal",
                  log::shown(request.team_id), log::shown(host->teamId));
        return Fail("Host is not in the requested team");
    }
    return host;
}

// Opens the content key only if it was sealed for this very host under this account's key.
Result<vault::ContentKey, std::string> kept_personal_cek(const KeptCekWrap& kept,
                                                         const vault::KeyContext& context) {
    auto sealed = base64::decode(kept.encryptedCek);
    if (!sealed)
        return Fail("Invalid kept CEK");
    const auto nonce = crypto::decode_exact<crypto::Nonce>(kept.cekNonce);
    if (!nonce)
        return Fail("Invalid kept CEK nonce");
    return with_prefix("Failed to open the host's key",
                       vault::open_content_key({std::move(*sealed), *nonce}, context));
}

Result<vault::ContentKey, std::string> personal_key(key_manager::KeyManagerState& account,
                                                    std::uint64_t epoch, const SealRequest& request,
                                                    const SealWords& words) {
    log::debug("{}: {}", words.caller, words.with_data_key);
    const auto manager = account.lock();
    TRY(manager->require_session(words.caller));
    if (manager->owner_epoch() != epoch)
        return Fail(key_manager::StaleOwner{});
    const auto dek =
        TRY(with_prefix("Failed to wrap CEK with DEK", crypto::checked_key(manager->session()->dek)));
    const vault::KeyContext context{dek, request.host_id};
    if (request.keep_wrap)
        return kept_personal_cek(*request.keep_wrap, context);
    return with_prefix("Failed to wrap CEK with DEK", vault::new_content_key(context));
}

Result<vault::ContentKey, std::string> team_key(teams::TeamKeyManagerState& teams, std::uint64_t epoch,
                                                const SealRequest& request, const SealWords& words) {
    const auto& team_id = *request.team_id;
    log::debug("{}: {} {}", words.caller, words.with_team_key, team_id);
    const auto manager = TRY(key_manager::lock_for_owner(teams, epoch));
    const auto* tek = manager->get_tek(team_id);
    if (!tek) {
        log::error("{}: Team key not loaded: {}", words.caller, team_id);
        return Fail("Team key not loaded: " + team_id);
    }
    if (!crypto::checked_key(*tek)) {
        log::error("{}: Invalid TEK length", words.caller);
        return Fail("Invalid TEK length");
    }
    return with_prefix("Failed to wrap CEK with TEK", vault::new_content_key({tek->as_array()}));
}

// What the payload is authenticated with: see crypto/binding.h.
Result<std::string, std::string> sealed_host_aad(const SealRequest& request) {
    const bool has_workspace = request.workspace_id && !request.workspace_id->empty();
    if (!request.team_id) {
        if (!has_workspace)
            return Fail("A personal host names its personal workspace");
        return crypto::seal_personal_workspace(request.host_id + ":ssh-host", request.workspace_id);
    }
    if (has_workspace)
        return Fail("A team host is not in a personal workspace");
    auto aad = teams::team_entry_aad(*request.team_id, request.host_id, std::nullopt);
    if (!aad)
        return Fail(aad.error().user_message());
    return std::move(*aad);
}

} // namespace

Result<EncryptedHostEntry, std::string> seal_host(HostManagerState& hosts, const Keyrings& keyrings,
                                                  const SealRequest& request, const SealWords& words,
                                                  const std::function<void(DecryptedSshHost&)>& change) {
    std::uint64_t epoch = 0;
    {
        const auto manager = hosts.lock();
        TRY(find_in_scope(*manager, request, words));
        epoch = manager->owner_epoch();
    }
    // All reasons to refuse are checked before the host is changed. No two locks are held at once, so the
    // host is looked up again below.
    const auto key = TRY(request.team_id ? team_key(keyrings.teams, epoch, request, words)
                                         : personal_key(keyrings.account, epoch, request, words));
    auto aad = TRY(sealed_host_aad(request));

    WipedString payload;
    {
        const auto manager = TRY(key_manager::lock_for_owner(hosts, epoch));
        auto* host = TRY(find_in_scope(*manager, request, words));
        change(*host);
        payload = serialize_ssh_host(*host);
    }
    log::debug("{}: Serialized host payload ({} bytes)", words.caller, payload.size());
    auto sealed = TRY(with_prefix("Failed to encrypt payload",
                                  vault::seal_record(as_bytes(payload.view()), std::move(aad), key)));
    return EncryptedHostEntry{
        request.host_id,
        std::move(sealed.encryptedCek),
        std::move(sealed.cekNonce),
        std::move(sealed.encryptedPayload),
        std::move(sealed.payloadNonce),
        std::move(sealed.payloadAad),
        request.team_id,
        request.workspace_id,
    };
}

} // namespace velith::hosts
