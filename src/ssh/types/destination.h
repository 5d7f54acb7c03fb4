#pragma once

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace velith::ssh {

inline constexpr char destination_changed[] =
    "This server's address or login was changed meanwhile. Try again.";

struct Stop {
    std::string address;
    std::uint16_t port = 0;
    std::string username;                    // that the vault's records name
    std::optional<std::string> signed_in_as; // on a connection: who signed in, perhaps with another login
    bool is_user_known = true;               // false while the identity isn't loaded that names the user

    const std::string& user() const { return signed_in_as ? *signed_in_as : username; }
};

struct Address {
    std::string hostname;
    std::uint16_t port = 0;

    bool operator==(const Address&) const = default;
};
BOOST_DESCRIBE_STRUCT(Address, (), (hostname, port))

// Where a host led, by way of its jump hosts, when somebody chose to connect to it.
using ChosenAddresses = std::optional<std::vector<Address>>;

// Which machine a host means, reached in which way and as whom.
struct Destination {
    std::vector<Stop> stops; // the jump hosts in the order in which they are passed, then the host itself

    const Stop& host() const { return stops.back(); }

    // Whether the records, looked up at another moment, lead to the same machines as the same users. If
    // somebody signed in here with another login, the records may name that user too: such a login is often
    // saved once it has worked.
    bool agrees_with(const Destination& records) const;

    std::vector<Address> addresses() const;
};

} // namespace velith::ssh
