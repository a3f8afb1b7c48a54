#pragma once

#include <cstddef>
#include <cstdint>
#include <new>

// Plain memory is the C++ library's heap. Where the size comes from content or the network, or the caller
// tests for null, memory is asked for with these: null on overflow, above 0x3FFFFFFF bytes and on exhaustion.
// The receiver frees it with operator delete[].

inline constexpr size_t kMaxPlainBlock = 0x3FFFFFFF;

inline char* allocBytes(size_t n) {
    return n > kMaxPlainBlock ? nullptr : static_cast<char*>(::operator new[](n, std::nothrow));
}

// Not initialised.
template <class T>
T* allocArray(size_t count) {
    static_assert(alignof(T) <= __STDCPP_DEFAULT_NEW_ALIGNMENT__);
    return count > kMaxPlainBlock / sizeof(T) ? nullptr : reinterpret_cast<T*>(allocBytes(count * sizeof(T)));
}

inline void* allocArray(size_t count, size_t size) {
    return size && count > kMaxPlainBlock / size ? nullptr : allocBytes(count * size);
}
