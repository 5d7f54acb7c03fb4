#include "ssh/types/destination.h"

#include <algorithm>

namespace velith::ssh {

bool Destination::agrees_with(const Destination& records) const {
    return std::ranges::equal(stops, records.stops, [](const Stop& stop, const Stop& record) {
        return stop.address == record.address && stop.port == record.port &&
               (stop.username == record.username || stop.signed_in_as == record.username);
    });
}

} // namespace velith::ssh
