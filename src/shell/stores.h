#pragma once

#include "utils/guarded.h"
#include "utils/json.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace velith::shell {

// The payload of "store-changed".
struct StoreChange {
    std::string store;
    std::string key;
    json::Value value;
    bool exists;
};

BOOST_DESCRIBE_STRUCT(StoreChange, (), (store, key, value, exists))

// Key-value files in the data folder, each one JSON object. Every change is on the disk before the call
// returns; one that can't be written changes nothing. Failures are texts for whoever called.
class Stores {
  public:
    Stores(std::filesystem::path folder, std::function<void(const StoreChange&)> changed)
        : folder_(std::move(folder)), changed_(std::move(changed)) {}

    // Reads the file, unless the store is open already. One that isn't there yet is an empty store; one that
    // doesn't parse stays as it is, and until it is mended every call fails with what is wrong with it.
    Result<void, std::string> open(const std::string& name);
    bool is_open(std::string_view name) const;

    Result<json::Object, std::string> content(std::string_view name) const;
    Result<std::optional<json::Value>, std::string> get(std::string_view name, std::string_view key) const;

    Result<void, std::string> set(const std::string& name, const std::string& key, json::Value value);
    Result<bool, std::string> erase(const std::string& name, const std::string& key); // false: no such key
    Result<void, std::string> clear(const std::string& name);
    Result<void, std::string> reload(const std::string& name); // reads what others wrote into the file
    Result<void, std::string> save(const std::string& name);

  private:
    struct Writing {};

    // What a file holds, or why that isn't known.
    using Content = Result<json::Object, std::string>;

    Result<json::Object, std::string> read(const std::string& name) const;
    Result<void, std::string> write(const std::string& name, const json::Object& content) const;
    void replace(const std::string& name, Content content);
    void announce_differences(const std::string& name, const json::Object& before,
                              const json::Object& after) const;

    std::filesystem::path folder_;
    std::function<void(const StoreChange&)> changed_;
    Guarded<Writing> writing_{Rank::store_writing}; // held from reading the old content to announcing the new
    mutable Guarded<std::map<std::string, Content, std::less<>>> open_{Rank::stores};
};

} // namespace velith::shell
