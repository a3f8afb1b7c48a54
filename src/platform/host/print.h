#pragma once

#include <vector>

#include "platform/host/dialog.h"
#include "platform/host/window.h"

// Printers. Main thread only.
namespace host {

constexpr double kPointsPerInch = 72;

struct PrintJob {
    struct Range {
        int first, last;
    };
    int firstPage = 1, lastPage = 1;             // that the user wants
    std::vector<Range> ranges;                   // between them; empty: all
    double paperWidth = 595, paperHeight = 842;  // points, as the page is read
    int quarterTurns = 0;  // of the page on its sheet, to the left; odd: it is read in landscape
    int dpi = 300;
};

// Asks for printer, paper and pages in one dialog. Null when it is cancelled.
PrintJob* choosePrinter(Window* window, int firstPage, int lastPage, AskedBy askedBy = AskedBy::kMovie);
// Prints a PostScript file, or writes it to the file that was chosen. Takes over the job and the file, and
// goes on beside the movie: what fails later is told by `whenFailed`.
bool printFile(PrintJob* job, const char* path, void (*whenFailed)());
// Returns when the printers have what was printed: documents that are still under way end with the program.
void finishPrinting();
void freePrintJob(PrintJob* job);

}  // namespace host
