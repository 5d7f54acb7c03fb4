#include "hosts/types.h"

#include "utils/text.h"

namespace velith::hosts {

SshHostMetadata DecryptedSshHost::to_metadata(std::string id) const {
    return {
        .id = std::move(id),
        .name = name,
        .host = host,
        .port = port,
        .username = username,
        .authType = authType,
        .sshKeyId = sshKeyId,
        .identityId = identityId,
        .fido2KeyId = fido2KeyId,
        .tags = tags,
        .jumpHostIds = {jumpHostIds.begin(), jumpHostIds.end()},
        .portForwards = {portForwards.begin(), portForwards.end()},
        .icon = icon,
        .os = os,
        .createdAt = createdAt,
        .passwordLength = password ? std::optional(text::count_code_points(password->view())) : std::nullopt,
    };
}

} // namespace velith::hosts
