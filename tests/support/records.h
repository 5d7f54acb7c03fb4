/*
 * Turns a plain payload into an encrypted vault record. The shared step gets a new content key,
 * seals the payload and fills the record; its two callers choose the additional data, the key
 * context and the owner. The additional data is authenticated with the payload, so the ids in its
 * text must agree with those in the record.
 */
#pragma once

#include "crypto/binding.h"
#include "crypto/envelope.h"
#include "support/keys.h"

// Records of the vault, sealed as other devices would.
namespace velith::test {

inline vault::EncryptedRecord seal(const std::string& id, std::string aad, std::string_view payload,
                                   const vault::KeyContext& context) {
    auto sealed =
        vault::seal_record(as_bytes(payload), std::move(aad), vault::new_content_key(context).value())
            .value();
    // By position, so this must follow the order of the record's fields.
    return {id,
            sealed.encryptedCek,
            sealed.cekNonce,
            sealed.encryptedPayload,
            sealed.payloadNonce,
            sealed.payloadAad,
            {},
            {}};
}

// Of the account "u1", under data_key() unless another one is given.
inline vault::EncryptedRecord seal_own(const std::string& id, std::string_view type, std::string_view payload,
                                       const std::string& workspace = "u1",
                                       const crypto::SecureBytes& dek = data_key()) {
    auto record =
        seal(id, vault::personal_entry_aad("u1", id, type, workspace).value(), payload, {dek.as_array(), id});
    record.personalWorkspaceId = workspace;
    return record;
}

inline vault::EncryptedRecord seal_for_team(const std::string& team_id, const std::string& id,
                                            std::string_view type, std::string_view payload,
                                            const crypto::SecureBytes& tek = data_key()) {
    // Team "t1", entry "e1" and type "note" give "team_id:t1|entry_id:e1|type:note|version:1". The
    // context has the key alone, without the id that seal_own adds.
    auto record =
        seal(id, "team_id:" + team_id + "|entry_id:" + id + "|type:" + std::string(type) + "|version:1",
             payload, {tek.as_array()});
    record.teamId = team_id;
    return record;
}

} // namespace velith::test
