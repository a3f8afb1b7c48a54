#include "odc/source.h"

#include <filesystem>
#include <fstream>
#include <iterator>

#include "odc/parser.h"

namespace odc {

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
