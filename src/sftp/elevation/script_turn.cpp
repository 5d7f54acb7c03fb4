#include "sftp/elevation/script_turn.h"

#include "utils/guarded.h"

#include <map>

namespace velith::sftp::elevation {

namespace {

struct Scripts {
    std::size_t all = 0;       // including scripts that wait for their turn
    std::size_t with_turn = 0; // including scripts whose channel was refused
    std::size_t refused = 0;
    std::uint64_t ends = 0;
};

// A connection has a row only while it has scripts. Never destroyed: threads may outlive the statics.
auto& table = *new Watched<std::map<const ssh::SshConnection*, Scripts>>(Rank::sftp_client);

} // namespace

// Waiting here needs no stop token: the other scripts end with the connection or the program.
ScriptTurn::ScriptTurn(const ssh::SshConnection& connection) : connection_(&connection) {
    auto rows = table.lock();
    auto& scripts = (*rows)[connection_];
    ++scripts.all;
    table.wait(rows, {}, {}, [&](auto&) { return scripts.with_turn < most_scripts_at_once; });
    ++scripts.with_turn;
    ends_seen_ = scripts.ends;
}

ScriptTurn::~ScriptTurn() {
    const auto rows = table.lock();
    auto& scripts = rows->at(connection_);
    --scripts.with_turn;
    ++scripts.ends;
    if (--scripts.all == 0)
        rows->erase(connection_);
    table.notify();
}

bool ScriptTurn::wait_for_another() {
    auto rows = table.lock();
    auto& scripts = rows->at(connection_);
    if (scripts.ends == ends_seen_ && scripts.refused + 1 == scripts.with_turn)
        return false;
    ++scripts.refused;
    table.wait(rows, {}, {}, [&](auto&) { return scripts.ends != ends_seen_; });
    --scripts.refused;
    ends_seen_ = scripts.ends;
    return true;
}

} // namespace velith::sftp::elevation
