/*
 * Plays both the page and the server for tests of the team commands. The constructor registers the
 * commands, signs Ann in and makes the key of team "t1". What a server would store stays in
 * chain_, wraps_, blobs_ and payload_. The helpers send these back with each command, and
 * rotate(), invite() and accept() update them from the replies, so later calls see the new state.
 * Requests are made for whoever me_ points to, so a test calls become() before acting as someone
 * else.
 */
#pragma once

#include "hosts/commands/commands.h"
#include "hosts/manager.h"
#include "support/people_commands.h"
#include "team_keys/chain_encoding.h"
#include "team_keys/new_links.h"
#include "teams/chain_pin.h"
#include "teams/commands/commands.h"

namespace velith::teams {

using namespace test;

inline const std::string chain_refusal = "Team key chain refused: ";

// The team "t1" of Ann, as its server keeps it. All three have local vaults, until a test says otherwise.
class TeamCommands : public PeopleCommandsTest {
  protected:
    TeamCommands() {
        register_commands(commands_);
        hosts::register_commands(commands_);
        manage<hosts::HostManagerState>(key_manager::ResetStep::hosts);
        app_.manage<chain_pin::StalePinRefusals>();
        for (const auto* person : {&ann_, &bob_, &cy_})
            add_local_vault(*person);
        // Has to come before the first act(), because usual() reads me_. The chain sent with that
        // first command is still empty.
        become(ann_);
        const auto made = act("tm_generate_team_tek_passwordless");
        chain_ = {json::read<TeamKeyLink>(made["keyLink"]).value()};
        wraps_["ann"] = {
            {"encryptedTek", made["encryptedTek"]}, {"tekNonce", made["tekNonce"]}, {"tekVersion", 1}};
        // The payload is sealed only after this, as tm_encrypt_team_payload gets no wrapped key,
        // just the team, the chain and the user.
        load().value();
        payload_ = object_of(act("tm_encrypt_team_payload", {{"name", "Ops"}, {"createdAt", 1}}));
    }

    static json::Object object_of(const Reply& reply) { return *reply.value().object(); }

    void become(const Person& person) {
        me_ = &person;
        sign_in(person);
    }

    // The team, its chain and the account, which most commands name.
    json::Object usual() const {
        return {{"teamId", "t1"}, {"keyChain", as_json(chain_)}, {"expectedUserId", me_->id}};
    }

    // The extra fields are merged in last, after the team, chain and account.
    Reply act(const std::string& command, const json::Object& more = {}) {
        return ask(command, with(usual(), more));
    }

    // As the page does once it has stored the team.
    Reply pinned(Reply loaded, const json::Object& changes) {
        // Only a load that succeeded is pinned. A refused one goes back as it is, so that a test
        // can look at its error.
        if (loaded.ok)
            act("tm_pin_team_chain", changes).value();
        return loaded;
    }

    // The changes go to the load and to the pin alike, so a test that passes another chain pins
    // that same chain. For a person without a wrap, the lookup adds an empty object and the
    // command goes out without the key fields.
    Reply load(const json::Object& changes = {}) {
        return pinned(act("tm_load_team_key", with(with(wraps_[me_->id], {{"role", "OWNER"}}), changes)),
                      changes);
    }

    // Like load(), but sends the sealed payload along with the wrapped key, and another role.
    Reply open(const json::Object& changes = {}) {
        return pinned(act("tm_load_team_and_get_name",
                          with(with(with(wraps_[me_->id], payload_), {{"role", "maintainer"}}), changes)),
                      changes);
    }

    json::Value version() { return act("tm_get_team_status")["tekVersion"]; }

    // What the server hands out for a person.
    json::Object keys_of(const Person& person) {
        return {{"userId", person.id},
                {"x25519PublicKey", person.x25519.public_key},
                {"signedKeyList", as_json(person.list)},
                {"keyTransparency", as_json(log_.look_up(person.id))}};
    }

    // Only returns the signed link. The chain grows when the caller hands the reply to add().
    Reply sign(const MemberChange& change, const json::Object& more = {}) {
        return ask_with_input("tm_sign_team_admin_link",
                              with(with(usual(), {{"change", as_json(change)}}), more));
    }

    Reply sign_grant(const Person& person, bool admin = false) {
        auto keys = keys_of(person);
        return sign(ChainMember{person.id, person.signing_key, admin},
                    {{"granteeSignedKeyList", keys["signedKeyList"]},
                     {"granteeKeyTransparency", keys["keyTransparency"]}});
    }

    // Takes a reply that is itself the link, as sign() gives it. In a rotation's reply the link
    // sits under "keyLink", and rotate() appends it itself.
    void add(const Reply& link) { chain_.push_back(link.as<TeamKeyLink>()); }

    // Uses the private key of the person signed in, so the inviter must be me_ at the time of the
    // call.
    Reply blob_for(const Person& person) {
        auto keys = keys_of(person);
        return ask_with_input("km_create_team_invite_blob",
                              {{"teamId", "t1"},
                               {"inviterEncryptedPrivateKey", me_->x25519.encrypted_private_key},
                               {"inviterPrivateKeyNonce", me_->x25519.private_key_nonce},
                               {"inviteePublicKey", person.x25519.public_key},
                               {"inviteeUserId", person.id},
                               {"inviteeSignedKeyList", keys["signedKeyList"]},
                               {"inviteeKeyTransparency", keys["keyTransparency"]}});
    }

    // Leaves the blob under the invitee's id, where join_data() finds it once that person is
    // signed in: invite(bob_), become(bob_), accept() fills wraps_["bob"], and load() then works
    // from that.
    void invite(const Person& person, bool admin = false) {
        blobs_[person.id] = object_of(blob_for(person));
        add(sign_grant(person, admin));
    }

    // Ann has sealed all blobs.
    json::Object join_data() {
        // The inviter's fields are Ann's whoever is signed in. For a blob from another member's
        // rotate(), the test has to pass that member's fields to accept().
        auto keys = keys_of(ann_);
        return with(with(with(usual(), payload_), blobs_[me_->id]),
                    {{"inviteeEncryptedPrivateKey", me_->x25519.encrypted_private_key},
                     {"inviteePrivateKeyNonce", me_->x25519.private_key_nonce},
                     {"inviterUserId", "ann"},
                     {"inviterPublicKey", ann_.x25519.public_key},
                     {"inviterSignedKeyList", keys["signedKeyList"]},
                     {"inviterKeyTransparency", keys["keyTransparency"]}});
    }

    // Changes given by a test take the place of the default argument, so trustOnFirstUse is then
    // sent only if the test names it.
    Reply accept(const json::Object& changes = {{"trustOnFirstUse", true}}) {
        auto accepted = ask_with_input("km_accept_team_invite", with(join_data(), changes));
        if (accepted.ok)
            wraps_[me_->id] = object_of(accepted);
        return accepted;
    }

    // Rotates the key as me_ and takes over all that the reply replaces: the chain gets one more
    // link, me_ a new wrap, the team a new payload and the listed members new blobs.
    Reply rotate(const json::Array& members, const json::Array& entries = {},
                 const json::Object& changes = {}) {
        const json::Object input{{"members", members},
                                 {"entries", entries},
                                 {"inviterEncryptedPrivateKey", me_->x25519.encrypted_private_key},
                                 {"inviterPrivateKeyNonce", me_->x25519.private_key_nonce}};
        const auto rotated =
            ask_with_input("tm_rotate_team_tek", with(with(with(usual(), payload_), input), changes));
        // Returning here leaves the chain, wraps and blobs as they were before the refusal.
        if (!rotated.ok)
            return rotated;
        chain_.push_back(json::read<TeamKeyLink>(rotated["keyLink"]).value());
        // Only the wrap of the person rotating is renewed. The others keep their old one until
        // they accept() the new blob stored below.
        for (const char* key : {"encryptedTek", "tekNonce", "tekVersion"})
            wraps_[me_->id][key] = rotated[key];
        payload_ = {{"encryptedPayload", rotated["encryptedPayload"]},
                    {"payloadNonce", rotated["payloadNonce"]}};
        // A named copy, so that the array which the loop walks through lives until its end.
        const auto blobs = rotated["members"];
        for (const auto& blob : *blobs.array())
            blobs_[blob.find("userId")->text()->reveal()] = *blob.object();
        return rotated;
    }

    Reply seal_entry(const std::string& payload, const std::string& id = "h1") {
        return act("tm_encrypt_team_entry", {{"payload", payload}, {"entryId", id}});
    }

    // Its id is the default entry id of seal_entry(), so the host is sealed and loaded under the
    // same one.
    json::Object new_host() {
        const auto sealed = seal_entry(
            R"({"type":"ssh-host","name":"db","host":"10.0.0.5","port":22,"username":"root","authType":"none","createdAt":1})");
        return with(object_of(sealed), {{"id", "h1"}, {"kind", "host"}, {"teamId", "t1"}});
    }

    // Judges by the name "db" in the reply, so it suits hosts made by new_host(). A reply without
    // that name counts as not opened.
    bool opens(const json::Object& host) {
        ask("host_clear_all");
        return ask("host_load", {{"encryptedHost", host}}).text.contains(R"("name":"db")");
    }

    // Puts stubs in place of the oldest links, each with the link's number and the digest of its
    // signed encoding and signature. With three links and a count of 2, the first two become stubs
    // and the last stays whole. Entries that are stubs already are passed over. The count must not
    // exceed the length of the chain.
    void drop_links(std::size_t count) {
        for (auto& entry : std::span(chain_).first(count))
            if (const auto* link = entry.link())
                entry = LinkStub{link->seq, digest_of(signing_encoding("t1", *link), link->signature)};
    }

    const Person ann_{"ann", crypto::SecureBytes(Bytes(32, 1))}, bob_{"bob"}, cy_{"cy"};
    // Null until the first become(). It points to the person passed in, who must outlive its use.
    const Person* me_ = nullptr;
    KeyChain chain_;
    json::Object payload_;
    // Both are kept by user id: wraps_ holds what loading the team key takes, blobs_ what
    // accepting an invitation takes.
    std::map<std::string, json::Object> wraps_, blobs_;
};

} // namespace velith::teams
