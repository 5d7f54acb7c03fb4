// Proofs, key chains and rotations against the cryptography that they can't do without. bench_trust NAME
// prints microseconds.
#include "cache/local_vault/local_vault.h"
#include "cache/store/store.h"
#include "kt/transparency.h"
#include "support/key_log.h"
#include "support/person.h"
#include "support/temporary_folder.h"
#include "team_keys/chain_encoding.h"
#include "teams/commands/commands.h"
#include "teams/rotation.h"
#include "teams/team_payload.h"
#include "utils/log.h"

#include <cstdio>

using namespace velith;
using namespace velith::teams;
using support::Person;

namespace {

// Of one round. A round says whether it has done its work.
double microseconds(int rounds, const std::function<bool()>& round) {
    // Setup belongs before the call, since all that `round` does is timed. A failed round throws,
    // so that work cut short can't pass for fast work. The result is the mean: 320 rounds in 16 ms
    // give 50.
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < rounds; ++i)
        if (!round())
            throw std::runtime_error("the work has failed");
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
           rounds;
}

// The labels differ in how many tries it takes to find their point.
double label_proof() {
    // Checks 32 different labels ten times each, so that the mean doesn't hang on one lucky or
    // unlucky label. Publishing and looking up are done beforehand; decoding the proof and the
    // root from hex is part of the timed work.
    constexpr int people = 32;
    support::KeyLog log(0);
    for (int i = 0; i < people; ++i)
        log.publish(std::to_string(i), Person(std::to_string(i)).list);
    std::vector<kt::KeyTransparencyLookup> lookups;
    for (int i = 0; i < people; ++i)
        lookups.push_back(log.look_up(std::to_string(i)));
    int next = 0;
    return microseconds(10 * people, [&] {
        const int i = next++ % people;
        const auto& lookup = lookups[i];
        const auto proof = hex::decode(lookup.vrfProof).value();
        const auto root = crypto::hex32(lookup.epoch.rootHash).value();
        return kt::format::verify_label(log.public_key, kt::format::label_of(std::to_string(i)),
                                        {root, proof, &*lookup.newest, lookup.nextAbsence}, {})
            .has_value();
    });
}

// The price of one signature check, to hold the other figures against. The seed serves merely as
// some bytes to sign.
double one_signature() {
    const Person ann("ann");
    const auto signature = ann.signing.sign(ann.seed);
    return microseconds(
        5000, [&] { return crypto::verify_signature(ann.signing.public_key(), ann.seed, signature); });
}

// 1000 links with 50 members.
KeyChain long_chain(const LinkSigner& admin) {
    // The root brings ann, and the loop adds 49 members. Their ids have 36 characters, a "u" and
    // 35 digits, as long as a UUID in text.
    auto link = root_link("t1", admin, generate_tek().as_array());
    for (int i = 1; i < 50; ++i) {
        const auto user_id = fmt::format("u{:035}", i);
        link.members.value.push_back({user_id, Person(user_id).signing_key});
    }
    KeyChain chain;
    // One link is signed over and over with a new number and a new prevHash. The order matters:
    // the hash is taken from the link as signed and goes into the next one, which ties the chain
    // together.
    for (; link.seq <= 1000; ++link.seq) {
        chain.push_back(signed_link("t1", link, admin));
        link.prevHash = link_hash("t1", *chain.back().link());
    }
    return chain;
}

// The figure is for the whole chain, since one round verifies all 1000 links. Compare it with
// bare_links(), which does the same hashes and signatures without the rules of a chain.
double whole_chain() {
    const auto chain = long_chain({"ann", Person("ann").signing});
    return microseconds(3, [&] { return verify_team_chain("t1", chain, {}).has_value(); });
}

// Encodes the links and decodes their signatures before the clock starts, so that one hash and one
// signature check for each link remain. That is the least that whole_chain() could take.
double bare_links() {
    const Person ann("ann");
    std::vector<std::pair<Bytes, crypto::Signature>> links;
    for (const auto& entry : long_chain({"ann", ann.signing}))
        links.emplace_back(signing_encoding("t1", *entry.link()),
                           crypto::decode_exact<crypto::Signature>(entry.link()->signature).value());
    return microseconds(3, [&] {
        // Stops at the first link that fails, so a round that succeeds has gone through all of
        // them.
        return std::ranges::all_of(links, [&](const auto& link) {
            // The comparison makes the hash count in the result, so that it isn't idle work.
            return crypto::sha256(link.first) != crypto::Digest() &&
                   crypto::verify_signature(ann.signing.public_key(), link.first, link.second);
        });
    });
}

// A team of one with 10,000 records, in a local vault.
class Team {
  public:
    // Builds all that the rotation command needs, from the signed-in account to its input. The
    // order matters: ann signs in before her epoch is read, and the team keys are reset for that
    // epoch before the team's key is loaded under it.
    Team() {
        auto& account = app_.manage<key_manager::KeyManagerState>(scope_);
        ann_.sign_in(account);
        auto& device =
            app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder_.path());
        cache::with_store(device, [](cache::Database& database, const auto& keys) {
            return cache::local_vault::insert(database, keys, {.userId = "ann"});
        }).value();
        app_.manage<kt::Transparency>(device);
        register_commands(commands_);

        const auto root = root_link("t1", {"ann", ann_.signing}, tek.as_array());
        const auto epoch = account.lock()->owner_epoch();
        const auto teams = app_.manage<TeamKeyManagerState>().lock();
        teams->reset_for_owner(epoch);
        // The hash is that of the same root that the rotation sends as its key chain, so what is
        // held here and what is sent agree.
        teams->load_team_key_for_owner(epoch, "t1", tek, 1, link_hash("t1", root), TeamRole::owner);

        const auto payload =
            seal_team_payload(as_bytes(json::to_text(TeamPayload())), tek.as_array(), "t1").value();
        RotateTeamTekInput rotation{.teamId = "t1",
                                    .expectedUserId = "ann",
                                    .encryptedPayload = payload.encryptedPayload,
                                    .payloadNonce = payload.payloadNonce,
                                    .keyChain = {root}};
        // Each record gets a key of its own, wrapped with the team's key. The wrap is kept twice:
        // as it is for bare_rewraps(), and in base64 in the input.
        for (int i = 0; i < 10'000; ++i) {
            const auto& wrap =
                wraps.emplace_back(crypto::wrap_cek(generate_tek().as_array(), tek.as_array()).value());
            rotation.entries.push_back(
                {"host", fmt::format("{:036}", i), base64::encode(wrap.sealed), base64::encode(wrap.nonce)});
        }
        // The bare input is kept too, because bare_rewraps() parses it without the object that the
        // command wants around it.
        input = json::to_text(rotation);
        arguments_ = R"({"input":)" + input + "}";
    }

    // Goes through the registered command as a call from a window does, so reading the arguments
    // and writing the answer are part of the time.
    shell::Answer rotate() {
        return commands_.run(*commands_.find("tm_rotate_team_tek"), "tm_rotate_team_tek", app_, window_,
                             arguments_);
    }

    const crypto::SecureBytes tek = generate_tek();
    std::vector<crypto::CekWrapResult> wraps;
    std::string input;

  private:
    const Person ann_{"ann"};
    // The folder and the scope stand before the app, which holds state made from them and so must
    // be destroyed first.
    support::TemporaryFolder folder_;
    key_manager::AccountScope scope_;
    shell::App app_ = shell::App::without_windows();
    shell::Window window_{nullptr};
    shell::Commands commands_;
    std::string arguments_;
};

// The team is built outside the clock. One round covers all 10,000 records, so the figure is for
// the whole rotation and not for one record.
double rotation() {
    Team team;
    return microseconds(1, [&] { return team.rotate().ok; });
}

// The floor for rotation(): reading the input, rewrapping 10,000 keys and writing an answer of the
// real size. That answer comes from a rotation that runs before the clock starts.
double bare_rewraps() {
    Team team;
    const auto answer = json::read<RotateTeamTekResult>(team.rotate().text.view()).value();
    const auto new_tek = generate_tek();
    return microseconds(1, [&] {
        const auto rewraps = [&](const auto& wrap) {
            return rewrap_cek(wrap, team.tek.as_array(), new_tek.as_array()).has_value();
        };
        // The && runs the three steps in turn and makes the round fail if one of them does.
        return json::read<RotateTeamTekInput>(team.input) && std::ranges::all_of(team.wraps, rewraps) &&
               !json::to_text(answer).empty();
    });
}

} // namespace

int main(int, char** arguments) {
    log::set_level(log::Level::error);
    const std::map<std::string_view, double (*)()> measures = {
        {"label", label_proof}, {"signature", one_signature}, {"chain", whole_chain},
        {"links", bare_links},  {"rotation", rotation},       {"rewraps", bare_rewraps},
    };
    // An unknown name makes at() throw.
    std::printf("%f\n", measures.at(arguments[1])());
}
