#pragma once

#include <string>
#include <vector>

// The fields of a request or a response, one "Name: value" a line.
//
// Requests carry theirs as a "header text": the bare content type in the first line, then the fields that a
// script has added.
class HttpHeaderBlock {
  public:
    enum Mode {
        kAsGiven = 0,
        kWithContentType = 1,  // of a header text: all of it
        kCustomOnly = 2        // of a header text: without its first line
    };

    HttpHeaderBlock() = default;
    explicit HttpHeaderBlock(const char* text, Mode mode = kAsGiven);

    bool isEmpty() const { return lines_.empty(); }
    const std::vector<std::string>& lines() const { return lines_; }
    // Of all fields with the name, whatever the case, joined by ", ". Empty: there is none.
    std::string getValue(const char* name) const;
    std::vector<std::string> toLineList() const;  // the names; empty when a line has none

  private:
    std::vector<std::string> lines_;
};
