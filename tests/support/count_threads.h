/*
 * Counts the process's threads as the entries of Linux's /proc/self/task.
 */
#pragma once

#include <cstddef>
#include <filesystem>
#include <iterator>

// Of this program.
inline size_t countThreads() {
    return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}
