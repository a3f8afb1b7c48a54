/*
 * Cuts a source into script text line by line, passes that text to the parser along with the line
 * it began on, and reads whole files.
 */
#include "odc/source.h"

#include <filesystem>
#include <fstream>
#include <iterator>

#include "odc/letters.h"
#include "odc/parser.h"

namespace odc {

std::string_view checkedText(std::string_view text) {
    requireUtf8(text);
    constexpr std::string_view kMark = "\xEF\xBB\xBF";
    return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

// A '#' line ends the script only if the text taken so far leaves no comment open.
void Source::takeScript(Language language, ScriptText* script) {
    while (!atEnd() && (!nextIsDirective() || endsInComment(script->text, language))) {
        const std::string& line = lines[next++];
        // next has already moved past the line, so number() gives this line's own number, counted
        // from 1.
        script->add(number(), line);
    }
}

NodePtr ScriptText::parse(Language language, bool byteStrings, std::vector<Expectation>* expected) const {
    return Parser::parse(readTokens(text, language, firstLine, byteStrings, expected), language);
}

std::optional<std::string> readFile(const std::string& folder, const std::string& name) {
    std::ifstream in(std::filesystem::path(folder) / name, std::ios::binary);
    if (!in) return {};
    return std::string(std::istreambuf_iterator<char>(in), {});
}

Language languageOf(std::string_view fileName) {
    return fileName.ends_with(".od3") ? Language::kOd3 : Language::kOd2;
}

}  // namespace odc
