/*
 * Turns the words of the command line into files: the odc functions build the result in memory,
 * and it is written at the end. main runs compile on a thread with a large stack; compile checks
 * the fixed places of the arguments and reports errors, and run chooses a writer by the command.
 * Each writer but the one for libraries works on a Job, which remembers what was read. The inputs
 * have to be recorded with madeOf before Job::write is called, since only those known by then are
 * protected from being overwritten.
 */
#include <pthread.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>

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

struct Output {
    Path path;
    odc::Bytes bytes;
};

// The stream is closed before it is tested, because buffered bytes may only reach the disk then. A
// failed open, write or close ends in the same exception.
void writeFile(const Output& output) {
    std::ofstream out(output.path, std::ios::binary);
    out.write(reinterpret_cast<const char*>(output.bytes.data()), std::streamsize(output.bytes.size()));
    out.close();
    if (!out) throw std::runtime_error("cannot write " + output.path.string());
}

odc::Bytes bytesOf(std::string_view text) {
    return odc::Bytes(text.begin(), text.end());
}

// A source, what it is made into, and the files that went into that.
class Job {
  public:
    // The source counts as the first input, so a target that names the source itself is refused
    // too.
    Job(const Path& source, const Path& target) : target(target), source_(source), inputs_{source} {}

    // The message names no file, because compile puts the path of the source in front of it.
    std::string text() const {
        const auto text = odc::readFile("", source_);
        if (!text) throw std::runtime_error("cannot read it");
        return *text;
    }
    std::string folder() const { return source_.parent_path(); }
    std::string name() const { return source_.filename(); }
    odc::Language language() const { return odc::languageOf(source_.string()); }

    void madeOf(const std::vector<std::string>& names) {
        for (const std::string& name : names) inputs_.push_back(source_.parent_path() / name);
    }

    // Nothing is written when a file would take the place of what was read, under whatever name, or of
    // another.
    void write(const std::vector<Output>& outputs) const {
        // All outputs pass the checks before the first one is written, so a refused name leaves
        // every file as it was.
        std::set<Path> names;
        for (const Output& output : outputs) {
            for (const Path& input : inputs_)
                if (std::error_code none; std::filesystem::equivalent(output.path, input, none))
                    throw std::runtime_error(output.path.string() + " would replace what it is made of");
            // The normal form makes a/./b and a/b the same name; such a pair may not exist on disk
            // yet, so it has to be found by its text.
            if (!names.insert(output.path.lexically_normal()).second)
                throw std::runtime_error("two movies are named " + output.path.string());
        }
        for (const Output& output : outputs) writeFile(output);
    }

    const Path target;

  private:
    const Path source_;
    std::vector<Path> inputs_;
};

odc::Movie movieOf(Job* job) {
    odc::Movie movie = odc::buildMovie(job->text(), job->folder(), job->language(), job->name());
    job->madeOf(movie.inputs);
    return movie;
}

// The movie becomes the first output. The further files go to the folder of the target, not to
// that of the source.
void writeWithFiles(const Job& job, odc::Movie movie, std::vector<Output> outputs) {
    outputs.insert(outputs.begin(), {job.target, std::move(movie.bytes)});
    for (odc::File& file : movie.files)
        outputs.push_back({job.target.parent_path() / file.name, std::move(file.bytes)});
    job.write(outputs);
}

void writeMovie(Job* job) {
    writeWithFiles(*job, movieOf(job), {});
}

// The debugger's file takes the target's name with another ending: out/a.vmz gives out/a.zmx. An
// empty one is not written.
void writeDebugMovie(Job* job) {
    odc::Bytes debugFile;
    odc::Movie movie =
        odc::buildDebugMovie(job->text(), &debugFile, job->folder(), job->language(), job->name());
    job->madeOf(movie.inputs);
    std::vector<Output> outputs;
    if (!debugFile.empty())
        outputs.push_back({Path(job->target).replace_extension(".zmx"), std::move(debugFile)});
    writeWithFiles(*job, std::move(movie), std::move(outputs));
}

void writeKob(Job* job) {
    const odc::Bytecode code = odc::buildBytecode(job->text(), job->folder(), job->name());
    if (code.files.size() != 1) throw std::runtime_error("it does not describe exactly one KOB file");
    job->madeOf(code.inputs);
    job->write({{job->target, code.files[0]}});
}

// Takes only the bytes of the movie, not its further files. The extern lines come first because a
// const at namespace scope is otherwise local to its C++ file.
void writeArray(Job* job, const std::string& name) {
    const odc::Bytes bytes = movieOf(job).bytes;
    const std::string size = std::to_string(bytes.size()),
                      array = "const unsigned char " + name + "[" + size + "]",
                      length = "const unsigned " + name + "Size";
    job->write({{job->target, bytesOf("extern " + array + ";\nextern " + length + ";\n" + length + " = " +
                                      size + ";\n" + array + " = {" + odc::byteList(bytes) + "};\n")}});
}

// A file that would stay the same is left alone, so that nothing is compiled again for it.
void writeLibrary(const Path& root, const Path& folder, const Arguments& rest) {
    // Without --core the search gives the end, so all names behind the symbol are files and the
    // core list is empty. With "S a b --core c" the files are a and b, and the added 1 steps over
    // the word --core itself.
    const auto core = std::ranges::find(rest, "--core");
    const odc::LibrarySources sources{
        rest[0], root, {rest.begin() + 1, core}, {core + (core != rest.end()), rest.end()}};
    for (const auto& [name, text] : odc::buildLibrary(sources)) {
        std::filesystem::create_directories((folder / name).parent_path());
        // A file that cannot be read yet gives no text, which differs from any text, so it is
        // written.
        if (odc::readFile(folder, name) != text) writeFile({folder / name, bytesOf(text)});
    }
}

// Returns false when the words fit no command, upon which compile prints the usage; failures of
// the work itself are exceptions.
bool run(const std::string& command, const Path& source, const Path& target, const Arguments& rest) {
    if (command == "library" && rest.size() > 1 && rest[0] != "--core") {
        writeLibrary(source, target, rest);
        return true;
    }
    Job job(source, target);
    if (command == "array" && rest.size() == 1) {
        writeArray(&job, rest[0]);
        return true;
    }
    const auto writer = command == "movie"      ? writeMovie
                        : command == "movie -g" ? writeDebugMovie
                        : command == "kob"      ? writeKob
                                                : nullptr;
    if (!writer || !rest.empty()) return false;
    writer(&job);
    return true;
}

// Sums of many terms and the like make deep trees, which are walked by recursion.
constexpr size_t kStackSize = size_t{1} << 30;  // only what is used of it takes memory

// The body is used by address on the other thread, which works because this function joins that
// thread before it returns. The int result travels inside the thread's pointer result.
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
    // If the thread cannot be had, the body still runs, on the stack of the caller.
    if (pthread_create(&thread, &attributes, run, &body) != 0) return body();
    pthread_join(thread, &result);
    return int(reinterpret_cast<intptr_t>(result));
}

int compile(int argc, char** argv) {
    std::string command = argc > 1 ? argv[1] : "";
    // Moving argv by one puts the source at argv[2] in both forms. "kob -g" becomes a command that
    // run does not know, and so ends in the usage.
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
        // The exit code is 2 for wrong arguments, 1 for a source or file that failed, and 0 for
        // success.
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
