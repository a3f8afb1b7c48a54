// OD3 texts without a movie.
#include "odc/kob/program.h"
#include "odc/source.h"

namespace odc {

// Each pass of the outer loop builds one KOB file from the lines up to the next #kob or the end of
// the text, so a text without #kob still gives its one file.
Bytecode buildBytecode(std::string_view text, const std::string& folder, const std::string& name) {
    Bytecode result;
    // Stands outside the loop, so #debug also holds for the KOB files that follow in the same
    // text.
    kob::Options options;
    for (Source source(text); !source.atEnd();) {
        std::vector<kob::SourceFile> files;
        ScriptText script;
        for (;;) {
            source.takeScript(Language::kOd3, &script);
            if (source.atEnd()) break;
            const std::string& line = source.lines[source.next++];
            Words words(line.substr(1), source.number());
            const std::string directive = words.word("a directive");
            if (directive == "source") {
                files.push_back(kob::SourceFile::read(folder, &words, &result.inputs));
            } else if (directive == "debug") {
                options.debug = true;
            } else if (directive == "movie") {
                words.fail("this source is a movie, no KOB file");
            } else if (directive != "kob") {
                words.fail("without #movie no directive is called #" + directive);
            }
            words.end();
            if (directive == "kob") break;
        }
        // The text's own script goes in last, behind the files that #source named.
        files.push_back({name, script.parse(Language::kOd3, false, &result.expected), true});
        kob::Program program(std::move(files), options);
        result.files.push_back(kob::writeProgram(&program));
    }
    return result;
}

}  // namespace odc
