#include "agents/terminal/terminals.h"

#include <ranges>

namespace velith::agents {

// The most terminals of one agent. Each takes descriptors, memory and a tab, and the user isn't asked before
// it opens.
static constexpr std::size_t most_terminals = 20;

std::shared_ptr<void> Terminals::make_room(const std::string& agent_id, const std::string& terminal_id) {
    const auto terminals = terminals_.lock();
    const auto count = std::ranges::count(terminals->opening | std::views::values, agent_id) +
                       std::ranges::count_if(terminals->open | std::views::values, [&](const auto& terminal) {
                           return terminal->agent_id == agent_id && !terminal->tap->is_closed();
                       });
    if (static_cast<std::size_t>(count) >= most_terminals)
        return nullptr;
    terminals->opening.emplace(terminal_id, agent_id);
    return {this, [terminal_id](Terminals* self) { self->terminals_.lock()->opening.erase(terminal_id); }};
}

void Terminals::add(std::shared_ptr<AgentTerminal> terminal) {
    const auto id = terminal->terminal_id;
    const auto terminals = terminals_.lock();
    terminals->opening.erase(id);
    terminals->open.insert_or_assign(id, std::move(terminal));
}

Result<std::shared_ptr<AgentTerminal>, std::string> Terminals::get(const std::string& terminal_id,
                                                                   const std::string& agent_id) {
    const auto terminals = terminals_.lock();
    const auto found = terminals->open.find(terminal_id);
    if (found == terminals->open.end() || found->second->agent_id != agent_id)
        return Fail("No such terminal. Open one with open_terminal.");
    return found->second;
}

std::vector<TerminalInfo> Terminals::list() {
    std::vector<TerminalInfo> list;
    const auto terminals = terminals_.lock();
    for (const auto& [id, one] : terminals->open)
        list.push_back({id, one->session_id, one->host_id, one->host_name, one->agent_id, one->agent_name,
                        one->taken_over});
    return list;
}

bool Terminals::is_an_agents(const std::string& terminal_id) {
    const auto terminals = terminals_.lock();
    const auto found = terminals->open.find(terminal_id);
    return found != terminals->open.end() && !found->second->taken_over && !found->second->tap->is_closed();
}

void Terminals::remove(const std::string& terminal_id) {
    remove_if([&](const auto& terminal) { return terminal.terminal_id == terminal_id; }, false);
}

std::size_t Terminals::prune() {
    return remove_if([](const auto& terminal) { return terminal.tap->is_closed(); }, false);
}

bool Terminals::take_over(const std::string& session_id) {
    bool is_found = false;
    const auto terminals = terminals_.lock();
    for (const auto& [id, terminal] : terminals->open)
        if (terminal->session_id == session_id) {
            cut_off(*terminals, *terminal, true);
            is_found = true;
        }
    return is_found;
}

std::size_t Terminals::release(const Choice& is_chosen) {
    return remove_if(is_chosen, true);
}

std::size_t Terminals::remove_if(const Choice& is_chosen, bool is_release) {
    const auto terminals = terminals_.lock();
    return std::erase_if(terminals->open, [&](const auto& entry) {
        if (!is_chosen(*entry.second))
            return false;
        cut_off(*terminals, *entry.second, is_release);
        return true;
    });
}

std::vector<std::string> Terminals::take_handed_over() {
    return std::exchange(terminals_.lock()->handed_over, {});
}

void Terminals::cut_off(Table& terminals, AgentTerminal& terminal, bool is_taken_over) {
    // `taken_over` is set before `close` wakes the readers: agents mustn't get what is in the user's
    // terminal.
    if (is_taken_over && !terminal.taken_over.exchange(true))
        terminals.handed_over.push_back(terminal.session_id);
    taps.detach(terminal.session_id);
    terminal.tap->close();
}

} // namespace velith::agents
