#pragma once

#include "utils/bytes.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <functional>

namespace velith::local_fs {

// Whoever writes over a file says which text it began with. The back end compares right before the old file
// goes, and nowhere else.
//
// A stamp says it. It lies where the text lies: with the editor's text in the page, with a program's copy in
// its watcher, with a transfer's answered question in the job. The file may go if it was only touched since,
// or holds the new text already. Without a stamp, whatever is there may go: somebody has said "Overwrite".
//
// What a transfer has seen of the file before it begins is compared too, so that nothing large is sent in
// vain.
struct Stamp {
    std::uint64_t size = 0;
    json::Omitted<std::int64_t> modified; // in seconds, where it is known
    json::Omitted<std::string> digest;    // where the text was read

    static Stamp of(ByteView text);

    // Whether a file of this size and date still has the text. `read` gives the digest of what it holds, or
    // nothing if it can't be read. It is called only where the rest doesn't tell.
    bool is_of(const Stamp& file, const std::function<std::optional<std::string>()>& read) const;

    // The same without reading: true unless the file has certainly changed.
    bool may_be_of(const Stamp& file) const {
        return is_of(file, [this] { return digest; });
    }
};
BOOST_DESCRIBE_STRUCT(Stamp, (), (size, modified, digest))

// What somebody else has done to the file. The page knows these texts.
inline constexpr std::string_view changed_meanwhile = "somebody has changed it meanwhile";
inline constexpr std::string_view gone_meanwhile = "somebody has deleted or moved it meanwhile";

} // namespace velith::local_fs
