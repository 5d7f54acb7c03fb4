#pragma once

#include "agents/records/events.h"
#include "agents/records/snapshot.h"
#include "agents/terminal/tap.h"
#include "agents/terminal/typed_keys.h"
#include "ssh/types/destination.h"

namespace velith::agents {

// A terminal tab of the user's window that an agent may read and type into.
struct AgentTerminal {
    const std::string terminal_id;
    const std::string session_id;
    const std::string host_id;
    const std::string host_name;
    const std::string agent_id;
    const std::string agent_name;
    const std::vector<std::string> teams; // of the host and its jump hosts
    const ssh::Destination destination;
    const std::shared_ptr<Tap> tap;
    // When the window last confirmed that these teams allow agents, by Clock::since_boot.
    std::atomic<std::chrono::milliseconds> confirmed_at;
    std::atomic<bool> taken_over = false;
    Guarded<TypedKeys> typed{Rank::terminal_tap};

    bool needs_reconfirm(std::chrono::milliseconds now) const {
        return !teams.empty() && now - confirmed_at.load() >= longest_word_of_window;
    }
};

class Terminals {
  public:
    using Choice = std::function<bool(const AgentTerminal&)>;

    Taps taps;

    // Reserves room for one more terminal of an agent, as long as the result lives. Null when the agent has
    // as many as it may.
    std::shared_ptr<void> make_room(const std::string& agent_id, const std::string& terminal_id);
    // Adds a terminal in the room that `make_room` has reserved for it.
    void add(std::shared_ptr<AgentTerminal> terminal);
    // Another agent's terminal is as unknown as one that never was.
    Result<std::shared_ptr<AgentTerminal>, std::string> get(const std::string& terminal_id,
                                                            const std::string& agent_id);
    std::vector<TerminalInfo> list();
    // False once the terminal has ended or belongs to the user.
    bool is_an_agents(const std::string& terminal_id);

    void remove(const std::string& terminal_id);
    // Removes the terminals that have ended or were taken over by the user.
    std::size_t prune();
    // Gives an agent's terminal to the user. It stays listed until it is pruned. False when the session is no
    // agent's.
    bool take_over(const std::string& session_id);

    // Takes some terminals from the agents and gives their number. The tabs stay open for the user.
    std::size_t release(const Choice& is_chosen);

    // The sessions of the terminals that have become the user's since the last call.
    std::vector<std::string> take_handed_over();

  private:
    std::size_t remove_if(const Choice& is_chosen, bool is_release);

    struct Table {
        std::map<std::string, std::shared_ptr<AgentTerminal>> open;
        std::map<std::string, std::string> opening; // by terminal id, the agents for which they open
        std::vector<std::string> handed_over;
    };

    void cut_off(Table& terminals, AgentTerminal& terminal, bool is_taken_over);

    Guarded<Table> terminals_{Rank::agent_terminals};
};

} // namespace velith::agents
