#include "ssh/host_key/unattended_verifier.h"

#include <fmt/format.h>

namespace velith::ssh {

std::string refusal_text(const Judgement& judgement, const HostKeyContext& host,
                         std::string_view fingerprint) {
    const auto& name = host.host_name;
    constexpr std::string_view connect_once = "Connect to it once in velith, then try again.";
    if (!judgement.expected && judgement.decision == Decision::refuse)
        return fmt::format(
            "Not connected: velith does not know the host key of \"{}\" yet, and Settings › SSH › "
            "New host keys refuses unknown keys. Its fingerprint is {}. To trust it, choose "
            "another option there and connect again.",
            name, fingerprint);
    if (!judgement.expected)
        return fmt::format("velith has not seen the host key of \"{}\" yet. {}", name, connect_once);
    switch (judgement.question) {
    case HostKeyQuestionKind::changed:
        return fmt::format("\"{}\" presents another host key than the one velith trusts. Connect to it in "
                           "velith to check the new key.",
                           name);
    case HostKeyQuestionKind::credential:
        return fmt::format("Your identity for \"{}\" is not approved for this host on this device. {}", name,
                           connect_once);
    case HostKeyQuestionKind::first_use: break;
    }
    if (host.sends_password)
        return fmt::format(
            "A password goes to \"{}\" only once its host key was confirmed on this device. {}", name,
            connect_once);
    return fmt::format(
        "velith connects to \"{}\" only once its host key was confirmed on this device (Settings "
        "› SSH › New host keys). {}",
        name, connect_once);
}

Result<void, std::string> UnattendedVerifier::operator()(const HostKeyContext& host,
                                                         const std::string& key_line,
                                                         const std::stop_token&) const {
    const auto key = TRY(inspect_presented_key(key_line));
    const auto identity = identity_for(connect_as_, host.host_id);
    const auto judgement = judge(TRY(access_.current()), host, policy_, identity, key.fingerprint);
    if (judgement.decision == Decision::trust)
        return {};
    return Fail(refusal_text(judgement, host, key.fingerprint));
}

} // namespace velith::ssh
