#pragma once

#include "crypto/envelope.h"
#include "utils/json.h"

#include <boost/describe/class.hpp>
#include <string>

namespace velith::folders {

using EncryptedFolderEntry = vault::EncryptedRecord;

// What pages show of a folder.
struct FolderMetadata {
    std::string id;
    std::string name;
    std::int64_t createdAt = 0;
    json::Omitted<std::string> icon;
};
BOOST_DESCRIBE_STRUCT(FolderMetadata, (), (id, name, createdAt, icon))

// What a folder's record seals.
struct FolderPayload {
    std::string name;
    std::int64_t createdAt = 0; // in milliseconds since 1970
    json::Defaulted<std::int32_t> schemaVersion{1};
    json::Defaulted<json::Value> icon; // an icon's id, or something else that a newer program wrote

    FolderMetadata to_metadata(std::string id) const;
};
BOOST_DESCRIBE_STRUCT(FolderPayload, (), (name, createdAt, schemaVersion, icon))

} // namespace velith::folders
