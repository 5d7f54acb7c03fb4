/*
 * Talks to one key through libfido2, over a HidConnection that the Device owns. open() prepares
 * the library on the current thread and attaches the connection through callbacks. Each request
 * then fills a libfido2 object, sends it and copies the answer out before the object is freed.
 * Result codes go through check(), whose error text keeps the key's status for from_ctap_error to
 * read. The time limit stays set on the device, so requests that may wait for a touch set it
 * first.
 */
#include "fido2/device.h"

#include "fido2/cbor.h"

#include <algorithm>
#include <fido.h>
#include <fmt/format.h>

namespace velith::fido2 {

namespace {

// Keys answer at once, and give up on a touch after half a minute. These limits only keep one that has gone
// mute from holding the worker for ever.
constexpr int answer_timeout_ms = 20'000;
constexpr int touch_timeout_ms = 180'000;

// libfido2 gives the opening function below only a path, so this hands over the connection.
thread_local HidConnection* being_opened = nullptr;

// libfido2 calls these for its HID traffic. Closing does nothing here, because the Device frees
// the connection itself. A size other than exactly one report returns -1, the library's sign of
// failure, since the fixed-size span can't hold it.
constexpr fido_dev_io_t through_connection{
    .open = [](const char*) -> void* { return being_opened; },
    .close = [](void*) {},
    .read =
        [](void* connection, unsigned char* report, std::size_t size, int timeout_ms) {
            const bool is_read =
                size == report_size && static_cast<HidConnection*>(connection)
                                           ->read(std::span<std::uint8_t, report_size>(report, size),
                                                  std::chrono::milliseconds(timeout_ms));
            return is_read ? static_cast<int>(size) : -1;
        },
    // libfido2 puts one byte, the report's id, before the report.
    .write =
        [](void* connection, const unsigned char* report, std::size_t size) {
            // The id byte is skipped with report + 1, but the returned count includes it, since
            // the library expects the number of bytes it handed over.
            const bool is_written =
                size == 1 + report_size &&
                static_cast<HidConnection*>(connection)
                    ->write(std::span<const std::uint8_t, report_size>(report + 1, report_size));
            return is_written ? static_cast<int>(size) : -1;
        },
};

// With FIDO_DEBUG in the environment the library would print all that it sends and receives.
void start_library_on_this_thread() {
    // fido_init must run on each thread that uses the library, before its other functions, hence a
    // flag for each thread. exchange() returns the old value, so only a thread's first call goes
    // on.
    thread_local bool is_started = false;
    if (std::exchange(is_started, true))
        return;
    fido_init(0);
    fido_set_log_handler([](const char*) {});
}

// Results above 0 are the key's statuses, those below are the library's own.
Result<void, ClientError> check(int result) {
    if (result == FIDO_OK)
        return {};
    // Status 0x31 gives a text that ends in "err = 0x31", which ctap_status can parse. The
    // library's own failures get no number, so it finds none in them.
    if (result > 0)
        return Fail(ClientError{fmt::format("{}, err = 0x{:02x}", fido_strerr(result), result)});
    return Fail(ClientError{fido_strerr(result),
                            result == FIDO_ERR_RX_NOT_CBOR || result == FIDO_ERR_RX_INVALID_CBOR});
}

// Adapts libfido2's free functions, which take the address of a pointer and null it, to the
// deleter of unique_ptr. The pointer nulled here is just the local parameter.
template <class T, void (*free)(T**)>
struct Free {
    void operator()(T* object) const { free(&object); }
};

// The call names only the free function; T follows from the argument. A null from a failed
// allocation becomes an error instead of an empty owner.
template <auto free, class T>
Result<std::unique_ptr<T, Free<T, free>>, ClientError> owned(T* object) {
    TRY(check(object ? FIDO_OK : FIDO_ERR_INTERNAL));
    return std::unique_ptr<T, Free<T, free>>(object);
}

// Empty without a PIN. Its data() is then null, which libfido2 takes as "no PIN".
SecureString c_string(const SecureString* pin) {
    if (!pin)
        return {};
    auto terminated = *pin;
    terminated.push_back('\0');
    return terminated;
}

Bytes copy(const unsigned char* bytes, std::size_t size) {
    return {bytes, bytes + size};
}

} // namespace

// An option that the key does not list gives false, just like one listed as off.
bool KeyInfo::has_option_on(std::string_view name) const {
    return std::ranges::any_of(options,
                               [&](const auto& option) { return option.first == name && option.second; });
}

// Closing comes before freeing. connection_ is declared before device_ and so destroyed after it,
// which keeps the callbacks' handle valid until the library is done.
void Device::Close::operator()(fido_dev* device) const {
    fido_dev_close(device);
    fido_dev_free(&device);
}

Result<Device, ClientError> Device::open(HidBus& bus, const std::string& path) {
    start_library_on_this_thread();
    auto connection = bus.open(path);
    if (!connection)
        return Fail(ClientError{std::move(connection).error()});
    // The library will keep the raw HidConnection pointer as its handle. Moving a Device moves
    // only the owning pointers, so that address stays good. On an early return both are released
    // with `opened`.
    Device opened;
    opened.connection_ = std::move(*connection);
    opened.device_.reset(fido_dev_new());
    auto* device = opened.device_.get();
    TRY(check(device ? fido_dev_set_io_functions(device, &through_connection) : FIDO_ERR_INTERNAL));
    TRY(check(fido_dev_set_timeout(device, answer_timeout_ms)));
    // Must come before fido_dev_open, which calls the open callback on this same thread and fails
    // if it gets null.
    being_opened = opened.connection_.get();
    TRY(check(fido_dev_open(device, path.c_str())));
    return opened;
}

bool Device::has_pin() const {
    return fido_dev_has_pin(device_.get());
}

Result<KeyInfo, ClientError> Device::get_info() {
    const auto answer = TRY(owned<fido_cbor_info_free>(fido_cbor_info_new()));
    auto* info = answer.get();
    TRY(check(fido_dev_get_cbor_info(device_.get(), info)));
    const auto texts = [](char** first, std::size_t count) {
        return std::vector<std::string>(first, first + count);
    };
    KeyInfo read{.versions = texts(fido_cbor_info_versions_ptr(info), fido_cbor_info_versions_len(info)),
                 .extensions =
                     texts(fido_cbor_info_extensions_ptr(info), fido_cbor_info_extensions_len(info)),
                 .aaguid = copy(fido_cbor_info_aaguid_ptr(info), fido_cbor_info_aaguid_len(info))};
    for (std::size_t i = 0; i < fido_cbor_info_options_len(info); ++i)
        read.options.emplace_back(fido_cbor_info_options_name_ptr(info)[i],
                                  fido_cbor_info_options_value_ptr(info)[i]);
    return read;
}

Result<int, ClientError> Device::get_pin_retries() {
    int retries = 0;
    TRY(check(fido_dev_get_retry_count(device_.get(), &retries)));
    return retries;
}

Result<Attestation, ClientError> Device::make_credential(const CredentialRequest& request) {
    const auto made = TRY(owned<fido_cred_free>(fido_cred_new()));
    auto* credential = made.get();
    const auto& [user_id, user_name] = request.user;
    TRY(check(fido_cred_set_type(credential, request.algorithm)));
    TRY(check(fido_cred_set_clientdata(credential, request.challenge.data(), request.challenge.size())));
    TRY(check(fido_cred_set_rp(credential, request.application_id.c_str(), nullptr)));
    TRY(check(fido_cred_set_user(credential, user_id.data(), user_id.size(), user_name.c_str(),
                                 user_name.c_str(), nullptr)));
    // FIDO_OPT_OMIT leaves the option out of the request instead of sending it as false.
    TRY(check(fido_cred_set_rk(credential, request.is_resident ? FIDO_OPT_TRUE : FIDO_OPT_OMIT)));
    if (request.needs_verification)
        TRY(check(fido_cred_set_prot(credential, FIDO_CRED_PROT_UV_REQUIRED)));
    TRY(check(fido_dev_set_timeout(device_.get(), touch_timeout_ms)));
    // The temporary copy of the PIN lives until this whole expression ends, so data() stays valid
    // while the library waits for the touch.
    TRY(check(fido_dev_make_cred(device_.get(), credential, c_string(request.pin).data())));
    return Attestation{copy(fido_cred_id_ptr(credential), fido_cred_id_len(credential)),
                       copy(fido_cred_authdata_raw_ptr(credential), fido_cred_authdata_raw_len(credential))};
}

Result<std::vector<Assertion>, ClientError> Device::get_assertion(const AssertionRequest& request) {
    const auto asked = TRY(owned<fido_assert_free>(fido_assert_new()));
    auto* answer = asked.get();
    TRY(check(fido_assert_set_clientdata(answer, request.challenge.data(), request.challenge.size())));
    TRY(check(fido_assert_set_rp(answer, request.application_id.c_str())));
    TRY(check(fido_assert_allow_cred(answer, request.credential_id.data(), request.credential_id.size())));
    TRY(check(fido_assert_set_up(answer, request.needs_touch ? FIDO_OPT_TRUE : FIDO_OPT_FALSE)));
    // Both cases set a limit, because an earlier request for a touch may have left the long one on
    // the device.
    TRY(check(
        fido_dev_set_timeout(device_.get(), request.needs_touch ? touch_timeout_ms : answer_timeout_ms)));
    const int result = fido_dev_get_assert(device_.get(), answer, c_string(request.pin).data());
    std::vector<Assertion> assertions;
    // When no touch was asked for, the key's demand for one means that it has the credential. The
    // empty list thus counts as success, while an absent credential comes back as an error from
    // check().
    if (result == FIDO_ERR_USER_PRESENCE_REQUIRED && !request.needs_touch)
        return assertions;
    TRY(check(result));
    for (std::size_t i = 0; i < fido_assert_count(answer); ++i) {
        // Here the library leaves the authenticator data inside its CBOR byte string.
        auto data = cbor::decode({fido_assert_authdata_ptr(answer, i), fido_assert_authdata_len(answer, i)});
        // Data that fails to decode leaves this field empty, but the assertion stays in the list.
        assertions.push_back({data ? std::move(data->value.bytes) : Bytes(),
                              copy(fido_assert_sig_ptr(answer, i), fido_assert_sig_len(answer, i)),
                              copy(fido_assert_id_ptr(answer, i), fido_assert_id_len(answer, i))});
    }
    return assertions;
}

} // namespace velith::fido2
