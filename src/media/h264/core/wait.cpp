/*
 * Waits until a line of a picture is decoded, converting between frame and field lines where the
 * store counts its progress the other way.
 */
#include <algorithm>

#include "media/h264/core/records.h"

int h264WaitForLine(const H264PictureRecord& picture, int line) {
    H264Progress* progress = picture.store->progress;
    bool fields = picture.store->codedAsFields;
    if (fields == (picture.structure != kH264Frame)) return progress[picture.structure].waitFor(line + 1);
    if (!fields) return progress[kH264Frame].waitFor(2 * line + 2) / 2;
    int lines = line / 2 + 1;
    lines = std::min(progress[kH264TopField].waitFor(lines), progress[kH264BottomField].waitFor(lines));
    return 2 * std::min(lines, H264Progress::kAllLines / 2);
}
