/*
 * Plays the printer and its dialog. `choosePrinter` notes the dialog's text and builds a job from
 * the test's answer, or gives null when it is cancelled. `printFile` takes the job over, deletes
 * it and keeps the file's content in a list, which `printed` hands out and empties.
 */
#include "platform/host/print.h"

#include <algorithm>
#include <cassert>
#include <fstream>
#include <sstream>
#include <utility>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace host {

static std::vector<std::string> documents;

std::vector<std::string> printed() {
    return std::exchange(documents, {});
}

PrintJob* choosePrinter(Window*, int firstPage, int lastPage, AskedBy) {
    assert(script_thread::isCurrent());
    noteShown("Print\nPages: " + std::to_string(firstPage) + " to " + std::to_string(lastPage));
    const Answer answer = takeAnswer();
    if (answer.button < 0) return nullptr;
    auto page = [&answer](size_t i, int otherwise) {
        return i < answer.values.size() ? std::stoi(answer.values[i]) : otherwise;
    };
    auto* const job = new PrintJob;
    job->quarterTurns = answer.button;
    // One or three quarter turns lay the paper on its side; two leave its measures alone.
    if (job->quarterTurns % 2) std::swap(job->paperWidth, job->paperHeight);
    job->firstPage = std::clamp(page(0, firstPage), firstPage, lastPage);
    job->lastPage = std::clamp(page(1, lastPage), firstPage, lastPage);
    // Values after the first two are pairs: {"2", "5", "2", "3"} gives pages 2 to 5 and the range
    // 2 to 3. A last one without a partner is ignored.
    for (size_t i = 2; i + 1 < answer.values.size(); i += 2)
        job->ranges.push_back({page(i, 0), page(i + 1, 0)});
    return job;
}

bool printFile(PrintJob* job, const char* path, void (*)()) {
    assert(script_thread::isCurrent());
    freePrintJob(job);
    std::stringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    documents.push_back(text.str());
    return true;
}

void finishPrinting() {}

void freePrintJob(PrintJob* job) {
    delete job;
}

}  // namespace host
