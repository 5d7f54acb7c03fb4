/*
 * Keeps the key revisions of users in memory and answers for them as a log would, with proofs that
 * a client can check. Changes go through add, which numbers the revision and raises the epoch. For
 * each answer history builds the tree afresh: a VRF proof gives the user's place, each revision
 * becomes a leaf there, and the root and co-paths are worked out from the leaves. look_up shortens
 * such an answer to the newest revision.
 */
#pragma once

#include "crypto/primitives.h"
#include "crypto/signed_key_list.h"
#include "kt/format.h"
#include "kt/tree.h"

#include <fmt/chrono.h>
#include <map>
#include <sodium.h>

namespace velith::support {

// A small key transparency log. Its epochs have no certificates, and each change makes a new one.
class KeyLog {
  public:
    explicit KeyLog(std::int64_t now) : issued_at(now) {
        crypto_core_ed25519_scalar_random(secret_.data());
        public_key = crypto::edwards25519::multiply_base(secret_);
    }

    void publish(const std::string& user_id, const crypto::SignedKeyList& list) {
        add(user_id, kt::Revision::key_list, list.data, list.signature);
    }

    void mark_gone(const std::string& user_id) {
        add(user_id, kt::Revision::keys_gone, "0:" + std::string(40, 'a'), std::nullopt);
    }

    // Takes the oldest revision out of the tree.
    void drop_first(const std::string& user_id) {
        // The user must have a revision. Those left keep their numbers: without 0, the revisions
        // 0, 1 and 2 begin at 1, and history then proves that 0 is absent.
        revisions[user_id].erase(revisions[user_id].begin());
        ++epoch_id;
    }

    kt::SelfAnswer history(const std::string& user_id, std::uint32_t from = 0) {
        const auto tree = leaves();
        const auto& [proof, place] = proof_of(user_id);
        const auto path_to = [&](std::uint32_t revision) {
            return co_path(tree, kt::format::leaf_index(place, revision));
        };
        const auto& all = revisions[user_id];
        // nextAbsence shows that nothing follows the newest revision. With 0 and 1 in the tree it
        // is the path to 2, and for an unknown user the path to 0.
        kt::SelfAnswer answer{.formatVersion = 1,
                              .vrfPublicKey = to_hex(public_key),
                              .epoch = {epoch_id, to_hex(root_of(tree, 0)), std::string(64, '0'),
                                        fmt::format("{:%FT%T}Z", fmt::gmtime(issued_at))},
                              .label = "uid:" + user_id,
                              .vrfProof = to_hex(proof),
                              .nextAbsence = path_to(all.empty() ? 0 : all.back().revision + 1)};
        for (const auto& revision : all)
            if (revision.revision >= from)
                answer.revisions.emplace_back(revision).coPath = path_to(revision.revision);
        // Needed just when the oldest revision left comes after the one asked for. Its number is
        // then at least 1, so the subtraction cannot wrap.
        if (!all.empty() && all.front().revision > from)
            answer.previousAbsence = path_to(all.front().revision - 1);
        return answer;
    }

    kt::KeyTransparencyLookup look_up(const std::string& user_id, bool pending = false) {
        const auto all = history(user_id);
        const auto newest =
            all.revisions.empty() ? std::nullopt : std::optional<kt::Revision>(all.revisions.back());
        return {1, all.epoch, all.vrfProof, newest, all.nextAbsence, pending};
    }

    crypto::PublicKey public_key;
    std::uint64_t epoch_id = 1;
    std::int64_t issued_at; // in seconds since 1970
    // By user id, oldest first. The tree is built from this map for each answer, so a change made
    // here directly shows in the next root, though epoch_id stays as it was.
    std::map<std::string, std::vector<kt::AuditRevision>> revisions;

  private:
    using Digest = crypto::Digest;
    using Leaves = std::vector<std::pair<Digest, Digest>>; // index and hash

    void add(const std::string& user_id, std::uint8_t kind, std::string value,
             std::optional<std::string> signature) {
        auto& all = revisions[user_id];
        // Counts on from the last number, not from the size, so a dropped revision does not make a
        // number come twice. The epoch is raised first: the first revision of a new log carries
        // epoch 2.
        all.push_back(
            {{all.empty() ? 0 : all.back().revision + 1, kind, std::move(value), ++epoch_id}, signature});
    }

    // RFC 9381, section 5.1, with a random nonce.
    const std::pair<Bytes, kt::vrf::Output>& proof_of(const std::string& user_id) {
        using namespace crypto::edwards25519;
        // The proof depends on the key and the user id alone, so it is made once and kept.
        // References into a std::map stay valid while other users are added.
        auto& [proof, place] = proofs_[user_id];
        if (proof.empty()) {
            const auto label = "uid:" + user_id;
            const Point h = kt::vrf::encode_to_curve(public_key, label).value();
            const Point gamma = multiply(secret_, h);
            Scalar nonce, c{}, s;
            crypto_core_ed25519_scalar_random(nonce.data());
            const auto challenge =
                kt::vrf::challenge(public_key, h, gamma, multiply_base(nonce), multiply(nonce, h));
            // The challenge fills the front of the scalar, its low bytes, and whatever it does not
            // reach stays zero from c{}.
            std::ranges::copy(challenge, c.begin());
            // s = nonce + c * secret, modulo the order of the group.
            crypto_core_ed25519_scalar_mul(s.data(), c.data(), secret_.data());
            crypto_core_ed25519_scalar_add(s.data(), s.data(), nonce.data());
            for (const ByteView part : {ByteView(gamma), ByteView(challenge), ByteView(s)})
                proof.insert(proof.end(), part.begin(), part.end());
            // The output comes from checking the finished proof, just as a client gets it.
            place = kt::vrf::verify(public_key, label, proof).value();
        }
        return proofs_[user_id];
    }

    Leaves leaves() {
        Leaves all;
        for (const auto& [user_id, own] : revisions)
            for (const auto& revision : own) {
                const auto index = kt::format::leaf_index(proof_of(user_id).second, revision.revision);
                // The hash does not cover the signature, so changing that alone leaves the root
                // the same.
                all.emplace_back(
                    index,
                    kt::format::leaf_hash(index, revision.kind, revision.value, revision.minEpochId).value());
            }
        return all;
    }

    static Leaves on_side(Leaves leaves, std::size_t level, bool side) {
        std::erase_if(leaves, [&](const auto& leaf) { return kt::tree::bit_at(leaf.first, level) != side; });
        return leaves;
    }

    // Splits the leaves by one bit of their index at each level. An empty side ends the descent at
    // once, which keeps the work to the branches that hold leaves. At the last level every bit is
    // fixed, so what is left shares one index.
    static Digest root_of(const Leaves& leaves, std::size_t level) {
        if (leaves.empty() || level == kt::tree::levels)
            return leaves.empty() ? kt::tree::empty : leaves[0].second;
        return kt::tree::hash_node(root_of(on_side(leaves, level, false), level + 1),
                                   root_of(on_side(leaves, level, true), level + 1));
    }

    // Walks from the root towards the index and notes the neighbour at each level, topmost first.
    // Empty neighbours are left out and only the bitmap tells of them: one with leaves at level 10
    // sets 0x20 in byte 1. The index need not be in the tree, which is how absence is shown.
    static kt::CoPath co_path(Leaves leaves, const Digest& index) {
        Digest bitmap{};
        std::vector<std::string> siblings;
        for (std::size_t level = 0; level < kt::tree::levels; ++level) {
            const bool side = kt::tree::bit_at(index, level);
            if (const auto beside = on_side(leaves, level, !side); !beside.empty()) {
                bitmap[level / 8] |= 0x80 >> level % 8;
                siblings.push_back(to_hex(root_of(beside, level + 1)));
            }
            leaves = on_side(leaves, level, side);
        }
        return {to_hex(bitmap), siblings};
    }

    crypto::edwards25519::Scalar secret_;
    std::map<std::string, std::pair<Bytes, kt::vrf::Output>> proofs_;
};

} // namespace velith::support
