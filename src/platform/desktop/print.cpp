/*
 * Asks the user for a printer and page settings in the toolkit's dialog, then takes the finished
 * document to that printer or into a file. choosePrinter() fills a job that its caller owns, and
 * printFile() takes it over in a Delivery. A document goes out as it is, or first through a
 * Ghostscript process that makes a PDF of it. Both the process and the printer answer from the
 * main loop, where end() deletes the delivery. A count of deliveries under way lets
 * finishPrinting() wait for them.
 */
#include "platform/host/print.h"

#include <gtk/gtkunixprint.h>
#include <cassert>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <span>

#include "memory/script_thread.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"
#include "platform/host/file.h"

namespace host {
namespace {

// Holds one reference to each of the three objects. The destructor drops them without a look for
// null, so whoever makes a job must fill in all three.
struct GtkJob final : PrintJob {
    ~GtkJob() {
        for (gpointer object : {gpointer(printer), gpointer(settings), gpointer(setup)})
            g_object_unref(object);
    }
    GtkPrinter* printer = nullptr;
    GtkPrintSettings* settings = nullptr;
    GtkPageSetup* setup = nullptr;
};

// Needs firstPage <= lastPage. With pages 1 to 10, "3-5,8-" arrives as {2,4} and {7,-1} and
// becomes {3,5} and {8,10}, so the job spans 3 to 10. Only that span is clamped; the ranges stay
// as they were chosen.
void takePages(GtkJob& job, int firstPage, int lastPage) {
    job.firstPage = firstPage;
    job.lastPage = lastPage;
    if (gtk_print_settings_get_print_pages(job.settings) != GTK_PRINT_PAGES_RANGES) return;
    int count = 0;
    GtkPageRange* const ranges = gtk_print_settings_get_page_ranges(job.settings, &count);
    for (const GtkPageRange& range : std::span(ranges, size_t(count))) {  // counted from 0
        const int last = range.end < 0 ? lastPage : range.end + 1;        // "3-"
        job.ranges.push_back({range.start + 1, last});
    }
    g_free(ranges);
    if (job.ranges.empty()) return;
    const auto first = std::ranges::min(job.ranges, {}, &PrintJob::Range::first);
    const auto last = std::ranges::max(job.ranges, {}, &PrintJob::Range::last);
    job.firstPage = std::clamp(first.first, firstPage, lastPage);
    job.lastPage = std::clamp(last.last, job.firstPage, lastPage);
}

// Edges of a drawing have room for so many dots.
int resolutionFor(const GtkJob& job) {
    constexpr int kUsual = 300, kMostDots = 32000;
    const int named = gtk_print_settings_get_resolution(job.settings);
    const double longest = std::max({job.paperWidth, job.paperHeight, 1.0}) / kPointsPerInch;
    // Paper of 14400 points is 200 inches long and gets at most 160 dots an inch, whatever the
    // settings name.
    return std::min(named > 0 ? named : kUsual, int(kMostDots / longest));
}

// What the user has chosen in the place of a printer; empty: a printer.
std::string outputFile(const GtkJob& job) {
    const char* const uri = gtk_print_settings_get(job.settings, GTK_PRINT_SETTINGS_OUTPUT_URI);
    if (!gtk_printer_is_virtual(job.printer) || !uri) return {};
    g_autofree char* path = g_filename_from_uri(uri, nullptr, nullptr);
    return path ? path : "";
}

// Clockwise or not, these are steps of 90 degrees; into a file, the two reversed orientations
// count as their plain ones.
int quarterTurnsOf(const GtkJob& job) {
    const bool isRead = !outputFile(job).empty();  // on a screen, where nobody wants it upside down
    switch (gtk_page_setup_get_orientation(job.setup)) {
        case GTK_PAGE_ORIENTATION_LANDSCAPE:
            return 1;
        case GTK_PAGE_ORIENTATION_REVERSE_PORTRAIT:
            return isRead ? 0 : 2;
        case GTK_PAGE_ORIENTATION_REVERSE_LANDSCAPE:
            return isRead ? 1 : 3;
        default:
            return 0;
    }
}

// The document comes as PostScript, so a printer that accepts that needs no conversion. For a file
// the chosen format decides, and the ending of its name only where none is set.
bool wantsPdf(const GtkJob& job, const std::string& output) {
    if (output.empty()) return !gtk_printer_accepts_ps(job.printer);
    const char* const format = gtk_print_settings_get(job.settings, GTK_PRINT_SETTINGS_OUTPUT_FILE_FORMAT);
    return format ? !std::strcmp(format, "pdf") : output.ends_with(".pdf");
}

// Into a file that is there, which stays as closed to others as it is.
bool copyInto(const std::string& to, const std::string& from) {
    std::ofstream file(to, std::ios::binary);
    // Putting in nothing sets the stream's fail bit, so an empty or unreadable source counts as a
    // failure too.
    file << std::ifstream(from, std::ios::binary).rdbuf();
    // Closing writes out what is still buffered; a full disk may show only here, before the result
    // is read.
    file.close();
    return bool(file);
}

// Replaces an older file in one step, but cannot move between file systems.
bool moveFile(const std::string& from, const std::string& to) {
    std::error_code error;
    std::filesystem::rename(from, to, error);
    return !error;
}

// Goes down once for each delivery: in giveUp() or else in the destructor, which is what isGivenUp
// decides.
int underWay = 0;

// A document that goes to a printer or into a file beside the movie. What fails leaves nothing behind, and an
// older file as it was.
struct Delivery {
    Delivery(GtkJob* job, const char* path, void (*whenFailed)())
        : job(job),
          output(outputFile(*job)),
          document(std::string(path) + ".sent"),
          made(output.empty() ? document + ".pdf" : createSuccessor(output)),
          whenFailed(whenFailed) {
        ++underWay;
    }
    ~Delivery() {
        if (!isGivenUp) --underWay;
        // A timer left behind would call giveUp() with a deleted delivery.
        if (patience) g_source_remove(patience);
        g_clear_object(&print);
        std::error_code ignored;
        for (const std::string& file : {document, made}) std::filesystem::remove(file, ignored);
    }

    const std::unique_ptr<GtkJob> job;
    const std::string output;  // empty: to the printer
    // Members are initialised in the order of their declaration, and `made` is built from the two
    // before it. For the printer, "/tmp/a" gives "/tmp/a.sent" and "/tmp/a.sent.pdf".
    const std::string document, made;
    void (*const whenFailed)();
    GtkPrintJob* print = nullptr;  // from when it goes to the printer
    guint patience = 0;            // the timer that gives it up
    bool isGivenUp = false;
};

void end(Delivery* delivery, bool isDone) {
    // Read before the delete, called after it: by then the files are gone and the count is down. A
    // delivery that was given up has told of its failure already.
    void (*const whenFailed)() = isDone || delivery->isGivenUp ? nullptr : delivery->whenFailed;
    delete delivery;
    if (whenFailed) whenFailed();
}

// The toolkit waits without an end for a print server that has stopped to answer, and may still call back.
gboolean giveUp(gpointer sent) {
    auto* const delivery = static_cast<Delivery*>(sent);
    // Returning G_SOURCE_REMOVE ends the timer, so the destructor must not remove it again. The
    // delivery itself stays, for a late call from the toolkit.
    delivery->patience = 0;
    delivery->isGivenUp = true;
    --underWay;
    delivery->whenFailed();
    return G_SOURCE_REMOVE;
}

// Five minutes, and a second more for each 64 KiB: 64 MiB get 300 + 1024 = 1324 seconds.
guint secondsToSend(const std::string& file) {
    constexpr uintmax_t kLongestSilence = 300, kSlowest = 64 << 10;  // bytes a second
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(file, error);
    return guint(kLongestSilence + (error ? 0 : size / kSlowest));
}

// A document that CUPS refuses is reported as sent and finished; one that it takes waits for the printer.
bool isRefused(GtkPrintJob* print) {
    return !std::strcmp(G_OBJECT_TYPE_NAME(gtk_print_job_get_printer(print)), "GtkPrinterCups") &&
           gtk_print_job_get_status(print) == GTK_PRINT_STATUS_FINISHED;
}

// After false the caller still owns the delivery; after true the callbacks end it.
bool sendToPrinter(Delivery* delivery, const std::string& file) {
    const GtkJob& job = *delivery->job;
    delivery->print = gtk_print_job_new("Zindo Player", job.printer, job.settings, job.setup);
    gtk_print_job_set_track_print_status(delivery->print, TRUE);  // for isRefused()
    const bool isReadable = gtk_print_job_set_source_file(delivery->print, file.c_str(), nullptr);
    static constexpr auto whenStatusIsKnown = [](gpointer sent) -> gboolean {
        auto* const delivery = static_cast<Delivery*>(sent);
        end(delivery, !isRefused(delivery->print));
        return G_SOURCE_REMOVE;
    };
    auto whenSent = [](GtkPrintJob*, gpointer sent, const GError* error) {
        if (error) return end(static_cast<Delivery*>(sent), false);
        // The status is read once the toolkit has returned from this call. The high priority puts
        // that before the patience timer, which could otherwise give up a document that has just
        // been sent.
        g_idle_add_full(G_PRIORITY_HIGH, whenStatusIsKnown, sent, nullptr);
    };
    if (!isReadable) return false;
    // Set before sending, since whenSent may delete the delivery, and nothing may touch it after
    // that.
    delivery->patience = g_timeout_add_seconds(secondsToSend(file), giveUp, delivery);
    gtk_print_job_send(delivery->print, whenSent, delivery, nullptr);
    return true;
}

void whenConverted(GPid process, int status, gpointer converted) {
    g_spawn_close_pid(process);
    auto* const delivery = static_cast<Delivery*>(converted);
    const bool isMade = g_spawn_check_wait_status(status, nullptr);
    // A file is finished with the move; only a PDF for the printer goes on to sendToPrinter().
    if (!isMade || !delivery->output.empty())
        return end(delivery, isMade && moveFile(delivery->made, delivery->output));
    if (!sendToPrinter(delivery, delivery->made)) end(delivery, false);
}

bool startConversion(Delivery* delivery) {
    std::string pdf = delivery->made;
    // Ghostscript reads % in the output's name as a pattern for page numbers, so "50%.pdf" is
    // passed as "50%%.pdf". The step of 2 skips the pair just made.
    for (size_t at = 0; (at = pdf.find('%', at)) != pdf.npos; at += 2)
        pdf.insert(at, 1, '%');  // page numbers
    std::string words[] = {"gs",
                           "-q",
                           "-dSAFER",
                           "-dBATCH",
                           "-dNOPAUSE",
                           "-sDEVICE=pdfwrite",
                           "-sOutputFile=" + pdf,
                           delivery->document};
    // The extra element stays null and ends the list for g_spawn_async().
    char* command[std::size(words) + 1] = {};
    std::ranges::transform(words, command, [](std::string& word) { return word.data(); });
    // Without G_SPAWN_DO_NOT_REAP_CHILD the child watch could not learn the exit status.
    constexpr auto kFlags = GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_DO_NOT_REAP_CHILD);
    GPid process;
    if (!g_spawn_async(nullptr, command, nullptr, kFlags, nullptr, nullptr, &process, nullptr)) return false;
    g_child_watch_add(process, whenConverted, delivery);
    return true;
}

}  // namespace

// Returns null when the user cancels or the program is quitting. Otherwise the job must go to
// printFile() or freePrintJob(), not both.
PrintJob* choosePrinter(Window* window, int firstPage, int lastPage, AskedBy askedBy) {
    assert(script_thread::isCurrent());
    if (isQuitting()) return nullptr;
    Window* const owner = ownerOf(window);
    GtkWidget* const widget = gtk_print_unix_dialog_new("Print", parentOf(owner));
    GtkPrintUnixDialog* const dialog = GTK_PRINT_UNIX_DIALOG(widget);
    gtk_print_unix_dialog_set_embed_page_setup(dialog, TRUE);
    gtk_print_unix_dialog_set_manual_capabilities(
        dialog, GtkPrintCapabilities(GTK_PRINT_CAPABILITY_GENERATE_PDF | GTK_PRINT_CAPABILITY_GENERATE_PS));
    std::unique_ptr<GtkJob> job;
    const OpenDialog open(widget, owner, askedBy);
    if (gtk_dialog_run(GTK_DIALOG(widget)) == GTK_RESPONSE_OK) job = std::make_unique<GtkJob>();
    if (job) {
        // The dialog only lends the printer and the page setup, hence the added references; the
        // settings come as a new object.
        job->printer = GTK_PRINTER(g_object_ref(gtk_print_unix_dialog_get_selected_printer(dialog)));
        job->settings = gtk_print_unix_dialog_get_settings(dialog);
        job->setup = GTK_PAGE_SETUP(g_object_ref(gtk_print_unix_dialog_get_page_setup(dialog)));
        job->paperWidth = gtk_page_setup_get_paper_width(job->setup, GTK_UNIT_POINTS);
        job->paperHeight = gtk_page_setup_get_paper_height(job->setup, GTK_UNIT_POINTS);
        // The order matters: the turns need printer, settings and setup, the resolution needs the
        // paper's size.
        job->quarterTurns = quarterTurnsOf(*job);
        job->dpi = resolutionFor(*job);
        takePages(*job, firstPage, lastPage);
    }
    gtk_widget_destroy(widget);
    return job.release();
}

// Takes the job in every case, even when it returns false, and whenFailed is then not called. True
// means that the document is in its file or on its way, and a later failure is told through
// whenFailed.
bool printFile(PrintJob* job, const char* path, void (*whenFailed)()) {
    assert(script_thread::isCurrent());
    auto delivery = std::make_unique<Delivery>(static_cast<GtkJob*>(job), path, whenFailed);
    // From here on the document has left `path`, and the delivery removes it however this ends.
    if (delivery->made.empty() || !moveFile(path, delivery->document)) return false;
    const bool isFile = !delivery->output.empty();
    if (!wantsPdf(*delivery->job, delivery->output) && isFile)
        return copyInto(delivery->made, delivery->document) && moveFile(delivery->made, delivery->output);
    const bool isOnItsWay = wantsPdf(*delivery->job, delivery->output)
                                ? startConversion(delivery.get())
                                : sendToPrinter(delivery.get(), delivery->document);
    if (isOnItsWay) delivery.release();  // it ends by itself
    return isOnItsWay;
}

// The loop has to turn here, because the child watch, the timer and the toolkit's callbacks that
// end a delivery all run from it.
void finishPrinting() {
    assert(script_thread::isCurrent());
    while (underWay) g_main_context_iteration(nullptr, TRUE);
}

void freePrintJob(PrintJob* job) {
    delete static_cast<GtkJob*>(job);
}

}  // namespace host
