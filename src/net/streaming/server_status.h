#pragma once

#include <cstdint>
#include <span>
#include <string>

// What the player itself must know of a server's answer, read without making script values of it. Values that
// are not there are empty.
struct ServerStatus {
    bool isError() const { return level == "error"; }

    std::string code, level;
    double objectEncoding = 0;
};

// `values`: of a command, from behind its number. The status is the second of them.
ServerStatus readServerStatus(std::span<const uint8_t> values);

// The second of the values, when it is a number, as in the answer to "createStream"; else 0.
double readNumberResult(std::span<const uint8_t> values);
