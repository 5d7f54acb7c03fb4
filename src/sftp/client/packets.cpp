/*
 * Writes file attributes into requests and turns the body of a server's answer into a value or an
 * error. The getters of Reply go through fields_of, which checks the packet's type and passes on a
 * refusal, and then read the fields in wire order. Reads past the end show up only in the reader's
 * failed(), so a value counts once that has been checked.
 */
#include "sftp/client/packets.h"

#include "utils/text.h"

#include <fmt/core.h>

namespace velith::sftp {

namespace {

constexpr std::uint32_t has_size = 1;
constexpr std::uint32_t has_owner = 2;
constexpr std::uint32_t has_permissions = 4;
constexpr std::uint32_t has_times = 8;
constexpr std::uint32_t has_extensions = 0x80000000;

constexpr std::size_t longest_message = 200;

// The code is the index, so the order of the names matters: 3 gives "Permission denied", and 9,
// past the end, gives "Status 9".
std::string status_name(std::uint32_t code) {
    constexpr const char* names[] = {
        "Ok",          "End of file",   "No such file",    "Permission denied",     "Failure",
        "Bad message", "No connection", "Connection lost", "Operation unsupported",
    };
    return code < std::size(names) ? names[code] : fmt::format("Status {}", code);
}

Answer<void> take_status(wire::Reader fields) {
    const auto code = fields.number<std::uint32_t>();
    if (fields.failed())
        return Fail(senseless_answer());
    if (StatusCode{code} == StatusCode::ok)
        return {};
    // Old servers end the packet before the message.
    auto message = text::without_controls(fields.text(), longest_message);
    return Fail(SftpError{SftpError::Kind::status, message.empty() ? status_name(code) : std::move(message),
                          StatusCode{code}});
}

// `fields` is a reference, so the check also sees the reads made while the argument for `value`
// was evaluated.
template <class T>
Answer<T> if_whole(const wire::Reader& fields, T value) {
    if (fields.failed())
        return Fail(senseless_answer());
    return value;
}

} // namespace

void put_field(Bytes& packet, const Attributes& attributes) {
    const auto& [size, owner, permissions, times] = attributes;
    // Size and times alone give 1 | 8 = 9. The fields must follow in the order in which
    // take_attributes reads them.
    put_field(packet, (size ? has_size : 0) | (owner ? has_owner : 0) | (permissions ? has_permissions : 0) |
                          (times ? has_times : 0));
    if (size)
        put_field(packet, *size);
    if (owner) {
        put_field(packet, owner->uid);
        put_field(packet, owner->gid);
    }
    if (permissions)
        put_field(packet, *permissions);
    if (times) {
        put_field(packet, times->accessed);
        put_field(packet, times->modified);
    }
}

Attributes take_attributes(wire::Reader& reader) {
    const auto number = [&] { return reader.number<std::uint32_t>(); };
    const auto present = number();
    Attributes attributes;
    if (present & has_size)
        attributes.size = reader.number<std::uint64_t>();
    // Braces evaluate from left to right, so the first number read fills the first member.
    if (present & has_owner)
        attributes.owner = {number(), number()};
    if (present & has_permissions)
        attributes.permissions = number();
    if (present & has_times)
        attributes.times = {number(), number()};
    if (present & has_extensions) {
        // The count is the server's claim, so a failed reader ends the loop early. The pairs are
        // read only to bring the reader to the next entry in names().
        for (auto left = number(); left > 0 && !reader.failed(); --left) {
            reader.string(); // name
            reader.string(); // value
        }
    }
    return attributes;
}

Answer<wire::Reader> Reply::fields_of(PacketType expected) const {
    if (type_ == expected)
        return fields();
    // An error status returns here. An ok status in place of the expected type carries no value,
    // so it ends as a senseless answer.
    if (type_ == PacketType::status)
        TRY(take_status(fields()));
    return Fail(senseless_answer());
}

Answer<void> Reply::success() const {
    return take_status(TRY(fields_of(PacketType::status)));
}

Answer<std::string> Reply::handle() const {
    auto fields = TRY(fields_of(PacketType::handle));
    return if_whole(fields, std::string(fields.text()));
}

Answer<Attributes> Reply::attributes() const {
    auto fields = TRY(fields_of(PacketType::attributes));
    return if_whole(fields, take_attributes(fields));
}

Answer<std::vector<DirEntry>> Reply::names() const {
    auto fields = TRY(fields_of(PacketType::name));
    std::vector<DirEntry> entries;
    for (auto left = fields.number<std::uint32_t>(); left > 0 && !fields.failed(); --left) {
        const auto name = fields.text();
        fields.string(); // the line that ls would print
        entries.push_back({std::string(name), take_attributes(fields)});
    }
    // The last entry may have been cut short, and then the whole list is dropped. A count of 0
    // gives an empty list, not an error.
    return if_whole(fields, std::move(entries));
}

Answer<ByteView> Reply::data() const {
    auto fields = TRY(fields_of(PacketType::data));
    return if_whole(fields, fields.string());
}

SftpError senseless_answer() {
    return {SftpError::Kind::protocol, "The server's answer makes no sense"};
}

} // namespace velith::sftp
