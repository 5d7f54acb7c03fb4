#pragma once

#include "ssh/types/destination.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace velith::sftp {

// What a page asks for when it opens a host's files.
struct SftpOpenSessionInput {
    std::string hostEntryId;
    std::optional<std::string> connectionId; // by which progress, questions and a cancel name the attempt
    std::optional<std::string> overrideIdentityId;
    json::Defaulted<std::map<std::string, std::string>> jumpOverrideIdentityIds; // by jump host
    json::Defaulted<std::map<std::string, std::string>> loginDigests; // which login each typed one was for
    json::Defaulted<std::vector<std::string>> hardwareKeyTeamIds;
    ssh::ChosenAddresses destination;
    std::optional<std::string> continues; // the session whose unsent files and transfers this one takes over
};
BOOST_DESCRIBE_STRUCT(SftpOpenSessionInput, (),
                      (hostEntryId, connectionId, overrideIdentityId, jumpOverrideIdentityIds, loginDigests,
                       hardwareKeyTeamIds, destination, continues))

} // namespace velith::sftp
