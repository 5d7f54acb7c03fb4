#pragma once

#include "ssh/types/host_choice.h"

namespace velith::sftp {

// What a page asks for when it opens a host's files.
struct SftpOpenSessionInput : ssh::HostChoice {
    std::optional<std::string> continues; // the session whose unsent files and transfers this one takes over
};
BOOST_DESCRIBE_STRUCT(SftpOpenSessionInput, (ssh::HostChoice), (continues))

} // namespace velith::sftp
