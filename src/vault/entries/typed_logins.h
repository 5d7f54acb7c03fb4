#pragma once

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What somebody types to sign in to a host serves that host in all windows, as if it were remembered. What is
// typed for agents serves them alone.
//
// - It serves until the host's address, the way there or its login changes, the host refuses it, "Forget
//   login" is pressed or the vault is locked.
// - What is typed for agents ends with the host's share. If it is to be remembered, it serves the person too.
// - Of the person's own logins, agents get only one for the host's usual user.
// - What is typed for a jump host is the person's own, and lets agents through as well.
namespace velith::vault {

struct TypedLogin {
    std::string hostId;
    bool isForAgents = false;
    std::string loginDigest; // of the host for which it was typed
    // The identity that was made of it. It can also be one of the vault, if somebody has chosen that for now.
    std::string identityId;
    std::string username;
    // New connections use what was stored, so that an edit of that counts at once. Those that run sign in
    // anew with what was typed.
    bool isStored = false;
    std::string addressHash = {}; // of the host's address and the way there, which the page compares
};
BOOST_DESCRIBE_STRUCT(TypedLogin, (),
                      (hostId, isForAgents, loginDigest, identityId, username, isStored, addressHash))

// Whether this identity was made of a typed login. Only those have a colon in their ids: a teammate's record
// could otherwise take a login's place.
bool is_typed(std::string_view identity_id);

} // namespace velith::vault
