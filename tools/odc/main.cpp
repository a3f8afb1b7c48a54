#include <pthread.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "odc/library.h"
#include "odc/source.h"

namespace {

using Path = std::filesystem::path;
using Arguments = std::vector<std::string>;

constexpr char kUsage[] =
    "odc movie SOURCE -o MOVIE     the movie of a source, and beside it the further files it describes\n"
    "odc movie -g SOURCE -o MOVIE  the same with files for the debugger\n"
    "odc kob SOURCE -o FILE        the KOB file of an OD3 source without a movie\n"
    "odc array SOURCE -o FILE.cpp NAME   the movie as the C array NAME of NAMESize bytes\n"
    "odc library ROOT -o FOLDER SYMBOL FILE... [--core FILE...]\n"
    "                              a class library of the second machine as C++ files\n";

template <class Content>
void write(const Path& path, const Content& content) {
    std::ofstream out(path, std::ios::binary);
    out.write(reinterpret_cast<const char*>(content.data()), std::streamsize(content.size()));
    out.close();
    if (!out) throw std::runtime_error("cannot write " + path.string());
}

std::string read(const Path& source) {
    const auto text = odc::readFile("", source);
    if (!text) throw std::runtime_error("cannot read it");
    return *text;
}

odc::Movie movieOf(const Path& source) {
    return odc::buildMovie(read(source), source.parent_path(), odc::languageOf(source.string()),
                           source.filename());
}

void writeMovie(const Path& source, const Path& target) {
    const odc::Movie movie = movieOf(source);
    write(target, movie.bytes);
    for (const odc::File& file : movie.files) write(target.parent_path() / file.name, file.bytes);
}

void writeDebugMovie(const Path& source, const Path& target) {
    odc::Bytes debugFile;
    const odc::Movie movie = odc::buildDebugMovie(read(source), &debugFile, source.parent_path(),
                                                  odc::languageOf(source.string()), source.filename());
    write(target, movie.bytes);
    if (!debugFile.empty()) write(Path(target).replace_extension(".zmx"), debugFile);
    for (const odc::File& file : movie.files) write(target.parent_path() / file.name, file.bytes);
}

void writeKob(const Path& source, const Path& target) {
    const odc::Bytecode code = odc::buildBytecode(read(source), source.parent_path(), source.filename());
    if (code.files.size() != 1) throw std::runtime_error("it does not describe exactly one KOB file");
    write(target, code.files[0]);
}

void writeArray(const Path& source, const Path& target, const std::string& name) {
    const odc::Bytes bytes = movieOf(source).bytes;
    const std::string size = std::to_string(bytes.size()),
                      array = "const unsigned char " + name + "[" + size + "]",
                      length = "const unsigned " + name + "Size";
    write(target, "extern " + array + ";\nextern " + length + ";\n" + length + " = " + size + ";\n" + array +
                      " = {" + odc::byteList(bytes) + "};\n");
}

// A file that would stay the same is left alone, so that nothing is compiled again for it.
void writeLibrary(const Path& root, const Path& folder, const Arguments& rest) {
    const auto core = std::ranges::find(rest, "--core");
    const odc::LibrarySources sources{
        rest[0], root, {rest.begin() + 1, core}, {core + (core != rest.end()), rest.end()}};
    for (const auto& [name, text] : odc::buildLibrary(sources)) {
        std::filesystem::create_directories((folder / name).parent_path());
        if (odc::readFile(folder, name) != text) write(folder / name, text);
    }
}

bool run(const std::string& command, const Path& source, const Path& target, const Arguments& rest) {
    if (command == "library" && rest.size() > 1 && rest[0] != "--core") {
        writeLibrary(source, target, rest);
        return true;
    }
    if (command == "array" && rest.size() == 1) {
        writeArray(source, target, rest[0]);
        return true;
    }
    const auto writer = command == "movie"      ? writeMovie
                        : command == "movie -g" ? writeDebugMovie
                        : command == "kob"      ? writeKob
                                                : nullptr;
    if (!writer || !rest.empty()) return false;
    writer(source, target);
    return true;
}

// Sums of many terms and the like make deep trees, which are walked by recursion.
constexpr size_t kStackSize = size_t{1} << 30;  // only what is used of it takes memory

template <class Body>
int onLargeStack(Body body) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, kStackSize);
    const auto run = [](void* self) -> void* {
        return reinterpret_cast<void*>(intptr_t((*static_cast<Body*>(self))()));
    };
    pthread_t thread;
    void* result = nullptr;
    if (pthread_create(&thread, &attributes, run, &body) != 0) return body();
    pthread_join(thread, &result);
    return int(reinterpret_cast<intptr_t>(result));
}

int compile(int argc, char** argv) {
    std::string command = argc > 1 ? argv[1] : "";
    if (argc > 2 && std::string(argv[2]) == "-g") {
        command += " -g";
        ++argv;
        --argc;
    }
    try {
        if (argc >= 5 && std::string(argv[3]) == "-o" &&
            run(command, argv[2], argv[4], {argv + 5, argv + argc}))
            return 0;
        std::fputs(kUsage, stderr);
        return 2;
    } catch (const odc::Error& error) {
        std::fprintf(stderr, "%s:%s\n", error.file.empty() ? argv[2] : error.file.c_str(), error.what());
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", argv[2], error.what());
    }
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    return onLargeStack([=] { return compile(argc, argv); });
}
