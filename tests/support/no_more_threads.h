#pragma once

#include <pthread.h>

// While it lives the system gives no further thread: there is no room for the stack.
class NoMoreThreads {
  public:
    NoMoreThreads() {
        pthread_attr_t attributes;
        pthread_getattr_default_np(&attributes);
        pthread_attr_getstacksize(&attributes, &usual_);
        setStackSize(size_t{1} << 47);
    }
    ~NoMoreThreads() { setStackSize(usual_); }

  private:
    static void setStackSize(size_t size) {
        pthread_attr_t attributes;
        pthread_getattr_default_np(&attributes);
        pthread_attr_setstacksize(&attributes, size);
        pthread_setattr_default_np(&attributes);
        pthread_attr_destroy(&attributes);
    }

    size_t usual_;
};
