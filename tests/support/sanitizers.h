// Whether the tests and programs of this build run under a sanitizer, which needs address space without limit.
#pragma once

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#    define VOREX_SANITIZED
#elif defined(__has_feature)
#    if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
#        define VOREX_SANITIZED
#    endif
#endif
