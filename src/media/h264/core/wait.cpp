#include "media/h264/core/records.h"

void h264WaitForLine(const H264PictureRecord& picture, int line) {
    H264Progress* progress = picture.store->progress;
    bool fields = picture.store->codedAsFields;
    if (picture.structure == H264Frame) {
        if (!fields) return progress[H264Frame].waitFor(line + 1);
        progress[H264TopField].waitFor(line / 2 + 1);
        if (line) progress[H264BottomField].waitFor((line - 1) / 2 + 1);
        return;
    }
    if (fields) return progress[picture.structure].waitFor(line + 1);
    progress[H264Frame].waitFor(2 * line + int(picture.structure));
}
