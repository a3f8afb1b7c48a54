// The text of a test or movie, cut into directives and script.
#pragma once

#include <cctype>

#include "odc/ast.h"
#include "odc/words.h"

namespace odc {

struct ScriptText;

// A source as it was read: in UTF-8, and without the byte order mark that some editors write in front.
std::string_view checkedText(std::string_view text);

// The source by lines, shared by the builders of nested movies.
struct Source {
    explicit Source(std::string_view text) : lines(split(checkedText(text), '\n')) {}

    // Adds the lines up to the next directive to the script. Those that a comment holds are none.
    void takeScript(Language language, ScriptText* script);

    std::vector<std::string> lines;
    size_t next = 0;

    int number() const { return int(next); }  // of the line taken last, from 1
    bool atEnd() const { return next == lines.size(); }
    bool nextIsDirective() const { return !atEnd() && lines[next].starts_with('#'); }
    bool nextIs(std::string_view directive) const {
        return nextIsDirective() && lines[next].starts_with(directive) &&
               !std::isalnum(uint8_t(lines[next][directive.size()]));
    }
};

// Script lines of one action list. Lines between them that were no script count as empty, so that errors and
// expectations name the right line.
struct ScriptText {
    int firstLine = 0, nextLine = 0;
    std::string text;

    void add(int line, const std::string& content) {
        if (text.empty()) firstLine = nextLine = line;
        text.append(size_t(line - nextLine), '\n');
        text += content + '\n';
        nextLine = line + 1;
    }

    NodePtr parse(Language language, bool byteStrings, std::vector<Expectation>* expected) const;
};

// Nothing when it cannot be read.
std::optional<std::string> readFile(const std::string& folder, const std::string& name);

}  // namespace odc
