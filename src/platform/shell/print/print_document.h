#pragma once

#include <memory>
#include <string>

#include "platform/host/print.h"
#include "platform/shell/print/postscript.h"
#include "player/core/print_session.h"

class Player;

// A PostScript file that grows page by page and then goes to the printer. Pages are drawn as paths until one
// is asked for as a picture: those that follow are pictures, too. Parts of the others may be pictures.
class PrintDocument final : public PrintSession {
  public:
    // Takes over the job. Null when the file cannot be made.
    static std::unique_ptr<PrintDocument> begin(Player& player, host::PrintJob* job);
    ~PrintDocument() override;

    const Paper& paper() const override { return paper_; }
    bool wantsPage(int32_t page) const override;
    bool addPage(DisplayObject& object, const Rect& area, Point size, bool asBitmap) override;
    void send() override;

  private:
    struct Free {
        void operator()(host::PrintJob* job) const { host::freePrintJob(job); }
    };
    struct View {
        DisplayObject& object;
        Rect area;   // twips
        Point size;  // of the page, in dots
        // Where the page, in other dots, ends with its area. It has no end where it goes on behind it.
        Point end(Point scaledSize) const;
    };
    PrintDocument(Player& player, host::PrintJob* job);
    void tellFailure() const;
    double dotsPerPixel(const Rect& part) const;
    void drawPaths(const View& view);
    void drawPicture(const View& view, const Rect& part);  // of the page

    Player& player_;
    std::unique_ptr<host::PrintJob, Free> job_;  // until it is sent
    const Paper paper_;
    std::string path_;
    PostScript out_;
    bool onlyPictures_ = false;
};
