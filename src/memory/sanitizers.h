#pragma once

// Which sanitizer this is built with, for both compilers.
#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#define ZINDO_ADDRESS_SANITIZER
#elif __has_feature(thread_sanitizer)
#define ZINDO_THREAD_SANITIZER
#endif
#endif
#if defined(__SANITIZE_ADDRESS__) && !defined(ZINDO_ADDRESS_SANITIZER)
#define ZINDO_ADDRESS_SANITIZER
#elif defined(__SANITIZE_THREAD__) && !defined(ZINDO_THREAD_SANITIZER)
#define ZINDO_THREAD_SANITIZER
#endif
