#pragma once

#include <optional>

#include "odc/odc.h"

namespace odc {

// The words of one directive line: first what must or may come in order, then options KEY=VALUE in any order.
// A word in double quotes may hold blanks. Each call takes words away; end() refuses what is left.
class Words {
  public:
    Words(std::string_view text, int line);

    int line() const { return line_; }
    [[noreturn]] void fail(const std::string& text) const { throw Error(line_, text); }

    std::string word(const char* what);  // an error when there is none; `what` names it
    std::string name(const char* what);  // without the quotes that keep its blanks together
    std::optional<std::string> optionalWord();
    double number(const char* what);
    int whole(const char* what, int low, int high);
    bool hasWord() const { return next_ < words_.size(); }

    std::optional<std::string> option(std::string_view key);
    std::optional<double> numberOption(std::string_view key);
    std::optional<int> wholeOption(std::string_view key, int low, int high);
    // Numbers with commas between them, `fewest` to `most` of them.
    std::optional<std::vector<double>> listOption(std::string_view key, size_t fewest, size_t most);
    bool flag(std::string_view name);  // whether this word stands among the options
    void end() const;

    double toNumber(const std::string& text, const char* what) const;
    int toWhole(const std::string& text, const char* what, int low, int high) const;

  private:
    int line_;
    std::vector<std::string> words_;
    size_t next_ = 0;
};

// A word without the quotes that keep its blanks together.
std::string unquoted(std::string word);

std::vector<std::string> split(std::string_view text, char separator);

}  // namespace odc
