/*
 * Appends a session's output to log files through a memory buffer, and goes on in a numbered file
 * when one is full. LogFile doesn't switch files by itself: the caller asks has_room_for before
 * each write and calls start_part when the answer is no. Free space is looked at only when a file
 * is begun.
 */
#include "ssh/session_log/log_file.h"

#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ssh::session_log {

namespace {

constexpr std::size_t buffer_size = 8192;
constexpr int most_names = 1000;

const IoError low_space = IoError::other("less than 1 GB free");

Result<void, IoError> ensure_space(const std::filesystem::path& folder, std::uint64_t needed) {
    const auto free = free_space(folder);
    // Unknown free space counts as enough, so such a disk still gets a log.
    if (!free)
        log::warn("[SessionLog] Free space not known: {}", IoError::last().text);
    if (free && *free < needed)
        return Fail(low_space);
    return {};
}

} // namespace

std::string describe(const IoError& error) {
    if (error == low_space)
        return "Less than 1 GB is free on the disk of the folder for session logs, so its log ends here.";
    if (error == owner_only::not_private)
        return "The folder for session logs can no longer keep logs private to you, so this session is not "
               "logged. Choose the folder again in Settings › Terminal.";
    switch (error.code) {
    case ENOENT: return "The folder for session logs is gone.";
    case EACCES:
    case EPERM: return "velith may not write to the folder for session logs.";
    case ENOSPC: return "The disk is full.";
    default: return "Writing the session log failed: " + error.text;
    }
}

Result<LogFile, IoError> LogFile::create(std::filesystem::path folder, std::string_view stem,
                                         Strictness strictness, const LogLimits& limits) {
    TRY(ensure_space(folder, limits.least_free));
    LogFile log;
    log.folder_ = std::move(folder);
    log.strictness_ = strictness;
    log.limits_ = limits;
    // Keeps the stem that was really free. If "host.log" exists, begin gives "host-2", and the
    // next part is then "host-2_part2.log".
    log.first_stem_ = TRY(log.begin(std::string(stem)));
    return log;
}

LogFile::~LogFile() {
    if (file_)
        (void)flush();
}

Result<std::string, IoError> LogFile::begin(const std::string& stem) {
    for (int number = 1; number <= most_names; ++number) {
        auto free_stem = number == 1 ? stem : fmt::format("{}-{}", stem, number);
        auto path = folder_ / (free_stem + ".log");
        // Creating the file is itself the test for a free name, so nobody can take the name in
        // between. Errors other than EEXIST end the search.
        auto created = owner_only::create_new(path, strictness_);
        if (!created && created.error().code == EEXIST)
            continue;
        auto [file, is_open_to_others] = TRY(std::move(created));
        if (is_open_to_others)
            log::warn("[SessionLog] The chosen folder's file system keeps no permissions; the log is written "
                      "anyway");
        file_ = std::move(file);
        path_ = std::move(path);
        size_ = 0;
        return free_stem;
    }
    return Fail(IoError{EEXIST, "every name for this session's log is taken"});
}

Result<void, IoError> LogFile::start_part() {
    // Must come before begin replaces file_, or the buffered end of this part would land in the
    // next one.
    TRY(flush());
    TRY(ensure_space(folder_, limits_.least_free));
    TRY(begin(fmt::format("{}_part{}", first_stem_, ++part_)));
    return {};
}

Result<void, IoError> LogFile::write(ByteView bytes) {
    size_ += bytes.size();
    // Keeps the bytes in order: with 8000 buffered and 500 new ones, 8500 > 8192 writes the 8000
    // first. A chunk of 8192 or more skips the buffer, which is empty by then.
    if (buffer_.size() + bytes.size() > buffer_size)
        TRY(flush());
    if (bytes.size() >= buffer_size)
        return write_all(file_.get(), as_text(bytes));
    buffer_ += as_text(bytes);
    return {};
}

Result<void, IoError> LogFile::flush() {
    // Empties the buffer before writing, so that after a failure the destructor doesn't write the
    // same bytes again.
    const auto content = std::exchange(buffer_, {});
    return write_all(file_.get(), content);
}

} // namespace velith::ssh::session_log
