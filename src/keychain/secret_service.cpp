/*
 * Loads, stores and removes secrets through libsecret's blocking calls. Each operation opens its
 * own keyring connection with open_keyring, which insists on an encrypted session and an unlocked
 * default collection, and keeps it until the operation returns. Items are found by their service
 * and account attributes. Secrets are written as Base64 text and decoded again on load, so all
 * bytes survive the way through a text item.
 */
#include "keychain/secret_store.h"
#include "shell/glib.h"
#include "utils/base64.h"
#include "utils/text.h"

#include <libsecret/secret.h>
#include <vector>

namespace velith::keychain {

namespace {

using shell::GlibError;
using shell::ObjectOwned;

// Deals with the events still waiting, without blocking for new ones, before the context goes. The
// pop must happen on the thread that pushed the context, so a Keyring has to end on the thread
// that opened it.
struct ContextEnd {
    void operator()(GMainContext* context) const {
        while (g_main_context_iteration(context, FALSE)) {
        }
        g_main_context_pop_thread_default(context);
        g_main_context_unref(context);
    }
};

// The default collection, unlocked. The service object must live until the secrets have been transferred,
// since the session that encrypts them ends with it.
struct Keyring {
    Keyring() : context(g_main_context_new()) { g_main_context_push_thread_default(context.get()); }

    // Here comes what the keyring tells of its changes, to nobody any more. On the main thread libsecret
    // would deal with it, and leak memory for each new item.
    std::unique_ptr<GMainContext, ContextEnd> context;
    // Members are destroyed in reverse order, so the collection and the service are released while
    // the context still exists to take their last events.
    ObjectOwned<SecretService> service;
    ObjectOwned<SecretCollection> collection;
};

using Items = std::vector<ObjectOwned<SecretItem>>;

struct AttributesUnref {
    void operator()(GHashTable* attributes) const { g_hash_table_unref(attributes); }
};

// The attributes only point to both texts, which must outlive them.
std::unique_ptr<GHashTable, AttributesUnref> attributes(const std::string& service,
                                                        const std::string& account) {
    // The table is made without functions to free keys or values, so dropping it leaves the texts
    // alone.
    auto* attributes = g_hash_table_new(g_str_hash, g_str_equal);
    const auto add = [&](const char* name, const std::string& value) {
        g_hash_table_insert(attributes, const_cast<char*>(name), const_cast<char*>(value.c_str()));
    };
    add("service", service);
    add("account", account);
    return std::unique_ptr<GHashTable, AttributesUnref>(attributes);
}

// Some libsecret calls give nothing and yet set no error; `otherwise` is the reason told in that
// case.
std::unexpected<std::string> fault(std::string what, GlibError& error, std::string_view otherwise) {
    return Fail(what + ": " + (error ? error.text() : std::string(otherwise)));
}

Result<Keyring, std::string> open_keyring() {
    GlibError error;
    Keyring keyring;
    // Opens a service object of its own, not the one libsecret shares within the process. The
    // session is set up at once, as its algorithms are asked for below.
    keyring.service.reset(secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION,
                                                   nullptr, error.out()));
    if (!keyring.service)
        return fault("Failed to connect to Secret Service", error, "no answer");
    // The library accepts a session without encryption and doesn't tell.
    const char* algorithms = secret_service_get_session_algorithms(keyring.service.get());
    // The null check must come first, since comparing a null pointer with a string_view would read
    // through it.
    if (!algorithms || algorithms != std::string_view("dh-ietf1024-sha256-aes128-cbc-pkcs7"))
        return fault("Failed to connect to Secret Service", error, "it offers no encrypted session");

    keyring.collection.reset(secret_collection_for_alias_sync(
        keyring.service.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, error.out()));
    if (!keyring.collection)
        return fault("Failed to get default collection", error, "the keyring has none");

    if (secret_collection_get_locked(keyring.collection.get())) {
        // A list of one node on the stack, so there is nothing to free. The call returns how many
        // objects it unlocked, hence the test for less than one.
        GList collections{keyring.collection.get(), nullptr, nullptr};
        // When the user refuses, libsecret reports no error, but has unlocked nothing.
        if (secret_service_unlock_sync(keyring.service.get(), &collections, nullptr, nullptr, error.out()) <
            1)
            return fault("Failed to unlock collection", error, "it stays locked");
    }
    return keyring;
}

Result<Items, std::string> search(const Keyring& keyring, const std::string& service,
                                  const std::string& account, SecretSearchFlags flags) {
    GlibError error;
    // Some keyrings lock items of an open collection, to ask the user whether this program may read them.
    flags = SecretSearchFlags(flags | SECRET_SEARCH_UNLOCK);
    // The temporary attribute table lives until the end of this statement, which is long enough
    // for a blocking call.
    GList* found = secret_collection_search_sync(
        keyring.collection.get(), nullptr, attributes(service, account).get(), flags, nullptr, error.out());
    // Finding nothing also gives a null list, so only the error tells a failure from an empty
    // result.
    if (error)
        return fault("Failed to search items", error, {});
    Items items;
    // Each item's reference passes to its ObjectOwned, so afterwards only the list's nodes are
    // freed.
    for (GList* item = found; item; item = item->next)
        items.emplace_back(SECRET_ITEM(item->data));
    g_list_free(found);
    return items;
}

Result<std::optional<crypto::SecureBytes>, std::string> load(const std::string& service,
                                                             const std::string& account) {
    const auto keyring = TRY(open_keyring());
    // Without SECRET_SEARCH_ALL, libsecret returns the first match at most.
    const auto items = TRY(search(keyring, service, account, SECRET_SEARCH_NONE));
    if (items.empty())
        return std::nullopt;

    GlibError error;
    auto* item = items.front().get();
    // The search didn't ask for secrets, so the item's secret must be fetched before
    // secret_item_get_secret can return it. That call gives a reference of our own, which the
    // deleter releases.
    const bool is_loaded = secret_item_load_secret_sync(item, nullptr, error.out());
    const std::unique_ptr<SecretValue, decltype([](SecretValue* value) { secret_value_unref(value); })> value(
        is_loaded ? secret_item_get_secret(item) : nullptr);
    if (!value)
        return fault("Failed to get secret", error, "the item has none that can be read");

    gsize size = 0;
    const char* data = secret_value_get(value.get(), &size);
    // This only points into `value`, which must stay alive until the text is decoded. The length
    // is taken from libsecret, not from a terminating zero.
    const std::string_view text(data, size);
    if (const auto checked = text::check_utf8(text); !checked)
        return Fail("Secret is not valid UTF-8: " + checked.error());
    auto secret = base64::decode<crypto::SecureBytes>(text);
    if (!secret)
        return Fail("Failed to decode base64: " + secret.error().display());
    return std::move(*secret);
}

Result<void, std::string> store(const std::string& service, const std::string& account, ByteView secret) {
    const auto keyring = TRY(open_keyring());
    const auto text = base64::encode<SecureString>(secret);
    // libsecret copies the text into the value, and our reference is released below whether or not
    // an item was made.
    auto* value = secret_value_new(text.data(), static_cast<gssize>(text.size()), "text/plain");
    GlibError error;
    // No schema is given, as libsecret would store its name as a third attribute.
    const ObjectOwned<SecretItem> item(secret_item_create_sync(
        keyring.collection.get(), nullptr, attributes(service, account).get(),
        ("velith SEK: " + account).c_str(), value, SECRET_ITEM_CREATE_REPLACE, nullptr, error.out()));
    secret_value_unref(value);
    if (!item)
        return fault("Failed to create item", error, "the keyring made none");
    return {};
}

Result<void, std::string> remove(const std::string& service, const std::string& account) {
    const auto keyring = TRY(open_keyring());
    // Asks for all matches, so that no duplicate stays behind for a later load to find. The loop
    // stops at the first failure, and items deleted before it stay deleted.
    const auto items = TRY(search(keyring, service, account, SECRET_SEARCH_ALL));
    if (items.empty())
        return Fail(std::string("Secret not found"));
    GlibError error;
    for (const auto& item : items)
        if (!secret_item_delete_sync(item.get(), nullptr, error.out()))
            return fault("Failed to delete item", error, "the keyring kept it");
    return {};
}

} // namespace

// The three functions keep no state between calls, so copies of this store are interchangeable.
SecretStore secret_service() {
    return {load, store, remove};
}

} // namespace velith::keychain
