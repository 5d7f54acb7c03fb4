#pragma once

#include "utils/json.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <string_view>

namespace velith::hosts {

// The system that runs on a remote host. Every text comes from that machine or from a synced record and may
// hold anything, so this is only made by from_value or cleaned, which check the texts.
struct DetectedOs {
    std::string id;
    json::Omitted<std::string> idLike;
    json::Omitted<std::string> name;
    json::Omitted<std::string> version;
    json::Omitted<std::string> prettyName;

    // Nothing when there is no usable id.
    static std::optional<DetectedOs> from_value(const json::Value& value);
    static std::optional<DetectedOs> cleaned(const DetectedOs& os);

    bool operator==(const DetectedOs&) const = default;
};
BOOST_DESCRIBE_STRUCT(DetectedOs, (), (id, idLike, name, version, prettyName))

std::optional<std::string> clean_os_id(std::string_view text);
std::optional<std::string> clean_os_text(std::string_view text);

} // namespace velith::hosts
