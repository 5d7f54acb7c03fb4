#include "ssh/types/destination.h"

#include <algorithm>

namespace velith::ssh {

bool Destination::agrees_with(const Destination& records) const {
    return std::ranges::equal(stops, records.stops, [](const Stop& stop, const Stop& record) {
        return stop.address == record.address && stop.port == record.port &&
               (stop.username == record.username || stop.signed_in_as == record.username);
    });
}

std::vector<Address> Destination::addresses() const {
    std::vector<Address> addresses;
    for (const auto& stop : stops)
        addresses.emplace_back(stop.address, stop.port);
    return addresses;
}

} // namespace velith::ssh
