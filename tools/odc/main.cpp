#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "odc/odc.h"

namespace {

constexpr char kUsage[] =
    "odc movie SOURCE -o MOVIE     the movie of a source, and beside it the further files it describes\n"
    "odc ork1 SOURCE -o FILE.cpp   the movie as the C array ork1Library of ork1LibrarySize bytes\n";

void write(const std::filesystem::path& path, const void* data, size_t size) {
    std::ofstream out(path, std::ios::binary);
    out.write(static_cast<const char*>(data), std::streamsize(size));
    out.close();
    if (!out) throw std::runtime_error("cannot write " + path.string());
}

std::string libraryText(const odc::Bytes& bytes) {
    const std::string size = std::to_string(bytes.size());
    std::string text =
        "extern const unsigned char ork1Library[" + size + "];\nextern const unsigned ork1LibrarySize;\n" +
        "const unsigned ork1LibrarySize = " + size + ";\nconst unsigned char ork1Library[" + size + "] = {";
    for (size_t i = 0; i < bytes.size(); i++) {
        if (i % 24 == 0) text += '\n';
        text += std::to_string(bytes[i]) + ',';
    }
    return text + "\n};\n";
}

}  // namespace

int main(int argc, char** argv) {
    const std::string command = argc == 5 && std::string(argv[3]) == "-o" ? argv[1] : "";
    if (command != "movie" && command != "ork1") {
        std::fputs(kUsage, stderr);
        return 2;
    }
    const std::filesystem::path source = argv[2], target = argv[4];
    try {
        std::ifstream in(source, std::ios::binary);
        if (!in) throw std::runtime_error("cannot read it");
        const std::string text(std::istreambuf_iterator<char>(in), {});
        const odc::Movie movie = odc::buildMovie(text, source.parent_path().string());
        if (command == "ork1") {
            const std::string array = libraryText(movie.bytes);
            write(target, array.data(), array.size());
            return 0;
        }
        write(target, movie.bytes.data(), movie.bytes.size());
        for (const odc::File& file : movie.files)
            write(target.parent_path() / file.name, file.bytes.data(), file.bytes.size());
    } catch (const odc::Error& error) {
        std::fprintf(stderr, "%s:%s\n", source.c_str(), error.what());
        return 1;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", source.c_str(), error.what());
        return 1;
    }
}
