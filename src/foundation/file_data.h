#pragma once

#include <cstdint>

class FileSystem;
class PlatformPath;

// Whole files in one call.

// The bytes with two zero bytes behind them (operator delete[]); null when the file cannot be read or is
// larger than a block of memory may be.
char* readFile(FileSystem& files, const PlatformPath& path, uint32_t& size);

// Up to `room` bytes; `length` is what was read.
bool readFileData(FileSystem& files, const PlatformPath& path, void* data, uint32_t room, uint32_t& length);

// Replaces the file; false unless everything was written.
bool writeFileData(FileSystem& files, const PlatformPath& path, const void* data, uint32_t length);
