/*
 * Checks judge, which weighs the key a server shows against the pins and confirmations on this
 * device, the fingerprint in the host's record and the policy, and then trusts, saves, refuses or
 * asks. The tests fill a KnownHosts by hand and call judge again after changing it, with no
 * connection and no user. Where a table drives a test, each row starts from an empty KnownHosts
 * and doesn't depend on the others. A confirmation belongs to a place, made of address, way and
 * team, and not to the key alone.
 */
#include "hosts/known_hosts/endpoint.h"
#include "ssh/host_key/verifier.h"

#include <gtest/gtest.h>

namespace velith::ssh {
namespace {

const std::string shown = "SHA256:shown";

// The kind is written as JSON and so keeps its quotes: a first use reads ask "firstUse", as in the
// raw strings below.
std::string text_of(const Judgement& judgement) {
    switch (judgement.decision) {
    case Decision::trust: return "trust";
    case Decision::save: return "save";
    case Decision::refuse: return "refuse";
    case Decision::ask: return "ask " + json::to_text(judgement.question);
    }
    return "?";
}

TEST(Judge, DecidesByWhatIsKnown) {
    const std::string first_use = R"(ask "firstUse")";
    const std::string in_vault = R"(ask "inVault")";
    const std::string changed = R"(ask "changed")";
    const std::string credential = R"(ask "credential")";
    using Pin = known_hosts::Pin;
    using Synced = std::optional<std::string>;

    // A Pin holds the fingerprint and whether somebody confirmed it; synced is the fingerprint in
    // the host's record. A confirmed pin for the shown key is trusted under each policy, even
    // against an older record. With an unconfirmed one, or the record alone, the default policy
    // asks only if a password is sent, while the other two ask regardless.
    const struct {
        std::optional<Pin> pin;
        Synced synced;
        bool sends_password;
        std::string decisions[3]; // by policy: default, always ask, refuse
        bool asks_for_identity;   // by the default policy
    } rows[] = {
        {Pin{"SHA256:old", true}, shown, false, {changed, changed, changed}, false},
        {Pin{"SHA256:old", false}, {}, true, {changed, changed, changed}, false},
        {{}, "SHA256:old", false, {changed, changed, changed}, false},
        {{}, {}, false, {"save", first_use, "refuse"}, true},
        {{}, {}, true, {first_use, first_use, "refuse"}, false},
        {Pin{shown, true}, "SHA256:old", false, {"trust", "trust", "trust"}, true},
        {Pin{shown, true}, shown, false, {"trust", "trust", "trust"}, true},
        {Pin{shown, true}, {}, true, {"trust", "trust", "trust"}, true},
        {Pin{shown, false}, {}, false, {"trust", first_use, first_use}, true},
        {{}, shown, false, {"trust", in_vault, in_vault}, true},
        {Pin{shown, false}, {}, true, {first_use, first_use, first_use}, false},
        {{}, shown, true, {in_vault, in_vault, in_vault}, false},
    };

    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const auto& [pin, synced, sends_password, decisions, asks_for_identity] = row;
        known_hosts::KnownHosts known;
        if (pin)
            known.pins["web:22"] = *pin;
        // Written as "Web" while the pin is under "web:22", so the rows with a pin also need the
        // lookup to ignore case.
        const HostKeyContext host{.host_id = "h1",
                                  .hostname = "Web",
                                  .synced_fingerprint = synced,
                                  .sends_password = sends_password};
        // The numbers are cast to the policy's choices, so decisions must stay in the order of
        // that enum.
        for (const auto choice : {0, 1, 2}) {
            const HostKeyPolicy policy{static_cast<HostKeyPolicy::Choice>(choice)};
            const auto judgement = judge(known, host, policy, {}, shown);
            EXPECT_EQ(text_of(judgement), decisions[choice]) << policy.display();
            // The pin goes before the record: with a pin for shown and SHA256:old in the record,
            // expected is shown.
            EXPECT_EQ(judgement.expected, pin ? Synced(pin->fingerprint) : synced);
        }
        const auto with_identity = [&] { return text_of(judge(known, host, {}, "i1", shown)); };
        // An identity adds its own question only where the key alone would have raised none: the
        // row that says save turns into ask "credential", but one that already asks "firstUse"
        // stays as it is.
        EXPECT_EQ(with_identity(), asks_for_identity ? credential : decisions[0]);
        if (asks_for_identity)
            EXPECT_EQ(judge(known, host, {}, "i1", shown).expected,
                      pin && pin->confirmed && synced.value_or(shown) == shown ? Synced(shown) : Synced())
                << "nobody has compared it for this host, and the question would say that it is the same as "
                   "before";
        // An approval is bound to the fingerprint, so one for another key changes nothing, and the
        // right one brings back the plain decision.
        known.approve({"h1", "i1", "web:22", "SHA256:old"});
        EXPECT_EQ(with_identity(), asks_for_identity ? credential : decisions[0]);
        known.approve({"h1", "i1", "web:22", shown});
        EXPECT_EQ(with_identity(), decisions[0]);
    }
}

// Behind a jump host of theirs, teammates can give a host any address and any key, which is then saved
// without a question.
TEST(Judge, TrustsNoKeyThatNobodyHasConfirmedInPlaceOfTheOneInTheRecord) {
    known_hosts::KnownHosts known;
    known.pins["web:22"] = {shown, false};
    const HostKeyContext host{.host_id = "h1", .hostname = "web", .synced_fingerprint = "SHA256:old"};
    const Judgement changed{Decision::ask, "SHA256:old", HostKeyQuestionKind::changed};
    // The pin matches the shown key but is unconfirmed, so the record's SHA256:old is what the
    // question compares with. Once confirmed, the same pin outweighs the record.
    EXPECT_EQ(judge(known, host, {}, {}, shown), changed);
    known.pins["web:22"].confirmed = true;
    EXPECT_EQ(judge(known, host, {}, {}, shown).decision, Decision::trust);
}

// A teammate's host can have the address of another host, behind their jump host, and get the user to confirm
// any key there. They can also lead their jump host elsewhere. Whoever edits one of their own, on the other
// hand, isn't asked about each host behind it.
TEST(Judge, TakesAKeyOnlyWhereItWasConfirmed) {
    using Team = std::optional<std::string>;
    using Way = std::vector<std::string>;
    // A way lists the jump hosts in front of the address, and an empty one means a direct
    // connection.
    const Way direct, gate{"gate:22"}, other_gate{"other-gate:22"};
    const Team own, mallorys = "t1", others = "t2";

    // A team's confirmation counts only for hosts of that team, by the same way or if it was made
    // directly. One for an own host, which has no team, also counts for teams under the same two
    // conditions. By a different way, it counts only for own hosts whose record already has the
    // key.
    const struct {
        const Way& confirmed_way;
        const Team& confirmed_for;
        const Way& way;
        const Team& team;
        bool counts;
        bool counts_if_recorded; // if it is the key in the host's record
    } rows[] = {
        {gate, mallorys, gate, own, false, false},
        {gate, mallorys, gate, others, false, false},
        {direct, mallorys, gate, own, false, false},
        {gate, mallorys, direct, own, false, false},
        {direct, mallorys, direct, own, false, false},
        {gate, mallorys, gate, mallorys, true, true},
        {gate, own, gate, own, true, true},
        {gate, own, gate, others, true, true},
        {direct, own, gate, own, true, true},
        {direct, own, gate, others, true, true},
        {direct, mallorys, gate, mallorys, true, true},
        {gate, own, direct, own, false, true},
        {gate, own, other_gate, own, false, true},
        {gate, own, other_gate, mallorys, false, false},
        {gate, mallorys, other_gate, own, false, false},
        {gate, mallorys, other_gate, mallorys, false, false},
    };

    for (const auto& row : rows)
        for (const auto& recorded : {std::optional<std::string>("SHA256:old"), {}, {shown}}) {
            SCOPED_TRACE(testing::Message() << &row - rows << " recorded: " << recorded.value_or("none"));
            const auto& [confirmed_way, confirmed_for, way, team, counts_anyhow, counts_if_recorded] = row;
            const bool counts = recorded == shown ? counts_if_recorded : counts_anyhow;
            // A password keeps the default policy from saving or trusting an unconfirmed key, so a
            // confirmation that doesn't count shows up as a question.
            const HostKeyContext host{.hostname = "web",
                                      .synced_fingerprint = recorded,
                                      .sends_password = true,
                                      .way = way,
                                      .team_id = team};
            known_hosts::KnownHosts known;
            const auto decides = [&] { return text_of(judge(known, host, {}, {}, shown)); };
            known.confirm({"web:22", confirmed_way, confirmed_for}, shown);
            // A confirmation that counts outweighs even a different key in the record. Otherwise
            // the record decides the question, except that a team's record with the shown key is
            // no better than none and gives "firstUse".
            EXPECT_EQ(decides(), counts                       ? "trust"
                                 : recorded == "SHA256:old"   ? R"(ask "changed")"
                                 : recorded == shown && !team ? R"(ask "inVault")"
                                                              : R"(ask "firstUse")");
            // Now the same key for exactly the place being judged, which has to settle the matter
            // in each row.
            known.confirm(host.place(), shown);
            EXPECT_EQ(decides(), "trust") << "asked again after the answer";
            // Team t3 is in no row, so this other key must not disturb the answer just given.
            known.confirm({"web:22", way, "t3"}, "SHA256:other");
            EXPECT_EQ(decides(), "trust") << "asked again after the answer about another team's host";
        }
}

// Many networks have a machine at 192.168.1.1. If they shared one key, each would seem to have a new one
// whenever another was visited before, until nobody heeds the warning.
TEST(Judge, KnowsAnAddressBehindOtherJumpHostsAsAnotherMachine) {
    known_hosts::KnownHosts known;
    const std::vector<std::string> direct, gate_a{"a:22"}, gate_b{"b:22"};
    const std::string endpoint = "192.168.1.1:22", first_use = R"(ask "firstUse")",
                      changed = R"(ask "changed")";
    const auto decides = [&](const std::vector<std::string>& way, std::string_view fingerprint) {
        const HostKeyContext host{.hostname = "192.168.1.1", .sends_password = true, .way = way};
        return text_of(judge(known, host, {}, {}, fingerprint));
    };
    known.confirm({endpoint, gate_a}, "SHA256:a");
    // Even the very key from behind the other gate isn't known here, and nothing is said to have
    // changed.
    EXPECT_EQ(decides(gate_b, "SHA256:a"), first_use);
    EXPECT_EQ(decides(gate_b, "SHA256:b"), first_use);
    known.confirm({endpoint, gate_b}, "SHA256:b");
    EXPECT_EQ(decides(gate_a, "SHA256:a"), "trust");
    EXPECT_EQ(decides(gate_b, "SHA256:b"), "trust");
    // Confirmed behind b:22, but a:22 has its own key to compare with, hence changed and not
    // firstUse.
    EXPECT_EQ(decides(gate_a, "SHA256:b"), changed);
    EXPECT_EQ(decides(direct, "SHA256:b"), first_use) << "a jump host's owner could pose as any machine";
    known.confirm({endpoint}, "SHA256:c");
    EXPECT_EQ(decides(direct, "SHA256:c"), "trust");
    EXPECT_EQ(decides(gate_b, "SHA256:b"), "trust");
    // Takes no way, and clears the address behind both gates as well as directly.
    known.forget("192.168.1.1", 22);
    EXPECT_EQ(known, known_hosts::KnownHosts());

    known.note({endpoint}, "SHA256:c");
    known.confirm({endpoint, gate_b}, "SHA256:b");
    EXPECT_EQ(decides(direct, "SHA256:b"), changed) << "nor one that was saved without a question";
}

TEST(Judge, ReadsThePolicyFromItsSetting) {
    // Each setting is JSON text. The number here and the empty value below come out as the
    // default.
    for (const auto& [setting, display] : {std::pair{R"("always")", "always ask"},
                                           {R"("refuse")", "refuse unknown keys"},
                                           {R"("password")", "ask before a password"},
                                           {"1", "ask before a password"}})
        EXPECT_EQ(HostKeyPolicy::parse(json::parse(setting).value()).display(), display);
    EXPECT_EQ(HostKeyPolicy::parse({}).display(), "ask before a password");
}

TEST(Judge, SaysWhatToDoAboutAKeyThatNobodyCanBeAskedAbout) {
    const std::string connect_once = " Connect to it once in velith, then try again.";
    using Pin = known_hosts::Pin;

    // Identity i1 is unapproved in each row. In the third, where no password is sent and no key is
    // known, it is what turns a silent save into a question, and so into a refusal.
    const struct {
        std::optional<Pin> pin;
        bool sends_password;
        HostKeyPolicy::Choice policy;
        std::string text;
    } rows[] = {
        {Pin{"SHA256:old", true}, true, HostKeyPolicy::refuse_unknown,
         "\"Web 1\" presents another host key than the one velith trusts. Connect to it in velith to check "
         "the new key."},
        {{},
         false,
         HostKeyPolicy::refuse_unknown,
         "Not connected: velith does not know the host key of \"Web 1\" yet, and Settings › SSH › New host "
         "keys refuses unknown keys. Its fingerprint is SHA256:shown. To trust it, choose another option "
         "there "
         "and connect again."},
        {{},
         false,
         HostKeyPolicy::ask_before_password,
         "velith has not seen the host key of \"Web 1\" yet." + connect_once},
        {Pin{shown, false}, true, HostKeyPolicy::ask_before_password,
         "A password goes to \"Web 1\" only once its host key was confirmed on this device." + connect_once},
        {Pin{shown, false}, false, HostKeyPolicy::always_ask,
         "velith connects to \"Web 1\" only once its host key was confirmed on this device (Settings › SSH › "
         "New host keys)." +
             connect_once},
        {Pin{shown, true}, true, HostKeyPolicy::always_ask,
         "Your identity for \"Web 1\" is not approved for this host on this device." + connect_once},
    };

    for (const auto& [pin, sends_password, policy, text] : rows) {
        known_hosts::KnownHosts known;
        if (pin)
            known.pins["web:22"] = *pin;
        const HostKeyContext host{
            .host_id = "h1", .host_name = "Web 1", .hostname = "web", .sends_password = sends_password};
        EXPECT_EQ(refusal_text(judge(known, host, {policy}, "i1", shown), host, shown), text);
    }
}

} // namespace
} // namespace velith::ssh
