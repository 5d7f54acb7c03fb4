#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace velith {

// Writes zeros that the compiler can't leave out.
void wipe(void* data, std::size_t size);

// Memory of whole pages that are locked against swapping and kept out of core dumps. When the limit for
// locked memory is reached, new pages go on unlocked. What is given back is wiped first.
void* allocate_secret(std::size_t size);
void free_secret(void* memory, std::size_t size);

bool equal_in_constant_time(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b);

// A growing array in secret memory. It has no inline buffer, in which a move would leave elements behind.
template <class T>
    requires std::is_trivially_copyable_v<T>
class SecretArray {
  public:
    using value_type = T;

    SecretArray() = default;

    explicit SecretArray(std::size_t size) { resize(size); }

    SecretArray(const T* data, std::size_t size) { append(data, size); }

    SecretArray(const SecretArray& other) : SecretArray(other.data_, other.size_) {}

    SecretArray(SecretArray&& other) noexcept
        : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)),
          capacity_(std::exchange(other.capacity_, 0)) {}

    SecretArray& operator=(SecretArray other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
        return *this;
    }

    ~SecretArray() { release(); }

    T* data() { return data_; }

    const T* data() const { return data_; }

    std::size_t size() const { return size_; }

    bool empty() const { return size_ == 0; }

    T* begin() { return data_; }

    T* end() { return data_ + size_; }

    const T* begin() const { return data_; }

    const T* end() const { return data_ + size_; }

    T& operator[](std::size_t index) { return data_[index]; }

    const T& operator[](std::size_t index) const { return data_[index]; }

    void reserve(std::size_t capacity) {
        if (capacity <= capacity_)
            return;
        T* grown = static_cast<T*>(allocate_secret(capacity * sizeof(T)));
        if (size_)
            std::memcpy(grown, data_, size_ * sizeof(T));
        std::size_t size = size_;
        release();
        data_ = grown;
        size_ = size;
        capacity_ = capacity;
    }

    void resize(std::size_t size) {
        grow_for(size);
        if (size > size_)
            std::memset(static_cast<void*>(data_ + size_), 0, (size - size_) * sizeof(T));
        if (size < size_)
            wipe(data_ + size, (size_ - size) * sizeof(T));
        size_ = size;
    }

    void append(const T* data, std::size_t size) {
        if (!size)
            return;
        grow_for(size_ + size);
        std::memcpy(static_cast<void*>(data_ + size_), data, size * sizeof(T));
        size_ += size;
    }

    void push_back(T element) { append(&element, 1); }

    void clear() { resize(0); }

  private:
    void grow_for(std::size_t size) {
        if (size > capacity_)
            reserve(std::max(size, capacity_ * 2));
    }

    void release() {
        if (data_)
            free_secret(data_, capacity_ * sizeof(T));
        data_ = nullptr;
        size_ = capacity_ = 0;
    }

    T* data_ = nullptr;
    std::size_t size_ = 0;
    std::size_t capacity_ = 0;
};

// Secret text. Nothing turns it into an ordinary string but reveal(), and nothing prints it.
class SecureString : public SecretArray<char> {
  public:
    SecureString() = default;

    explicit SecureString(std::string_view text) : SecretArray(text.data(), text.size()) {}

    std::string_view view() const { return {data(), size()}; }

    std::string reveal() const { return std::string(view()); }

    SecureString& append(std::string_view text) {
        SecretArray::append(text.data(), text.size());
        return *this;
    }

    friend bool operator==(const SecureString& a, const SecureString& b) {
        auto bytes = [](const SecureString& text) {
            return std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
        };
        return equal_in_constant_time(bytes(a), bytes(b));
    }
};

// Ordinary memory that is wiped when it's given back. Large blocks get large pages: the first touch of a page
// can cost far more than filling it.
void* allocate_wiped(std::size_t size);
void free_wiped(void* memory, std::size_t size);

// For texts that may hold a secret somewhere inside, like the arguments of a call: ordinary memory, but wiped
// wherever it is given back.
template <class T>
struct WipingAllocator {
    using value_type = T;

    WipingAllocator() = default;

    template <class U>
    WipingAllocator(const WipingAllocator<U>&) {}

    T* allocate(std::size_t count) { return static_cast<T*>(allocate_wiped(count * sizeof(T))); }

    void deallocate(T* memory, std::size_t count) { free_wiped(memory, count * sizeof(T)); }

    template <class U>
    bool operator==(const WipingAllocator<U>&) const {
        return true;
    }
};

class WipedString : public std::basic_string<char, std::char_traits<char>, WipingAllocator<char>> {
    using Base = std::basic_string<char, std::char_traits<char>, WipingAllocator<char>>;

  public:
    WipedString() = default;

    WipedString(std::string_view text) : Base(text) {}

    WipedString(const char* text) : Base(text) {}

    WipedString(const WipedString&) = default;

    WipedString(WipedString&& other) noexcept : Base(std::move(other)) { other.wipe_inside(); }

    WipedString& operator=(const WipedString&) = default;

    WipedString& operator=(WipedString&& other) noexcept {
        Base::operator=(std::move(other));
        other.wipe_inside();
        return *this;
    }

    ~WipedString() {
        // A text that became too long for the object's own buffer has left its first letters there. Moving
        // the text out gives access to that buffer again, so that it can be wiped.
        if (capacity() != Base().capacity())
            Base(std::move(*this));
        wipe_inside();
    }

    std::string_view view() const { return {data(), size()}; }

    std::string reveal() const { return std::string(view()); }

  private:
    // Short texts lie in the object itself, where no allocator sees them go.
    void wipe_inside() {
        resize(capacity());
        wipe(data(), capacity());
        clear();
    }
};

} // namespace velith
