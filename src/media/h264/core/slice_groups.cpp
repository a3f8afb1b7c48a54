/*
 * Works out which slice group each macroblock of a picture belongs to. `h264SliceGroupMap` makes a
 * zeroed map of units and hands it by reference to a `MapBuilder`, whose `build` picks one routine
 * by map type to fill it in place. The result is returned as it is when a unit is one macroblock
 * of the picture; otherwise each unit is spread over two macroblocks.
 */
#include "media/h264/core/slice_groups.h"

#include <algorithm>
#include <cstddef>

namespace {

struct MapBuilder {
    const H264PicParamSet& pps;
    uint32_t width, height;
    uint32_t unitsInGroup0;  // types 3 to 5
    std::vector<uint8_t>& map;

    uint32_t size() const { return width * height; }
    // Units that come first in scan order. With the direction flag set, group 0 lies at the end:
    // of 100 units with 30 in group 0, the first 70 go to group 1.
    uint32_t upperLeftSize() const {
        return pps.sliceGroupChangeDirection ? size() - unitsInGroup0 : unitsInGroup0;
    }

    // Groups take turns until the map is full, and the last run is cut at its end: runs of 1 and 2
    // on 5 units give 0 1 1 0 1.
    void interleaved() {
        for (uint64_t unit = 0; unit < size();) {
            for (uint32_t group = 0; group < pps.sliceGroups && unit < size(); group++) {
                uint64_t end = std::min<uint64_t>(unit + pps.runLengthMinus1[group] + uint64_t(1), size());
                std::fill(map.begin() + ptrdiff_t(unit), map.begin() + ptrdiff_t(end), uint8_t(group));
                unit = end;
            }
        }
    }

    void dispersed() {
        for (uint32_t unit = 0; unit < size(); unit++) {
            uint32_t x = unit % width, y = unit / width;
            // Multiplying before halving matters for odd counts: with 3 groups, rows 0, 1 and 2
            // shift by 0, 1 and 3.
            map[unit] = uint8_t((x + y * pps.sliceGroups / 2) % pps.sliceGroups);
        }
    }

    // The last group is the background. The others are drawn from the highest down, so the lowest
    // number wins where rectangles overlap.
    void foreground() {
        std::fill(map.begin(), map.end(), uint8_t(pps.sliceGroups - 1));
        for (uint32_t group = pps.sliceGroups - 1; group-- > 0;) {
            uint32_t left = pps.topLeft[group] % width, top = pps.topLeft[group] / width;
            uint32_t right = pps.bottomRight[group] % width, bottom = pps.bottomRight[group] / width;
            for (uint32_t y = top; y <= std::min(bottom, height - 1); y++) {
                for (uint32_t x = left; x <= right; x++) map[y * width + x] = uint8_t(group);
            }
        }
    }

    // Walks a growing spiral from the centre and turns whenever it widens the box. In a 4x4 map
    // with flag 0 the (x, y) order begins (2,2), (1,2), (1,1), (2,1), (3,1).
    void boxOut() {
        std::fill(map.begin(), map.end(), uint8_t(1));
        int flag = int(pps.sliceGroupChangeDirection), lastX = int(width) - 1, lastY = int(height) - 1;
        int x = (int(width) - flag) / 2, y = (int(height) - flag) / 2;
        int left = x, right = x, top = y, bottom = y;
        int dx = flag - 1, dy = flag;
        for (uint32_t done = 0; done < unitsInGroup0;) {
            uint8_t& unit = map[uint32_t(y) * width + uint32_t(x)];
            // Counts only units still at 1. At a picture edge the clamps turn the walk without
            // moving it, and the repeated unit adds 0.
            done += unit;
            unit = 0;
            if (dx == -1 && x == left) {
                x = left = std::max(left - 1, 0);
                dx = 0;
                dy = 2 * flag - 1;
            } else if (dx == 1 && x == right) {
                x = right = std::min(right + 1, lastX);
                dx = 0;
                dy = 1 - 2 * flag;
            } else if (dy == -1 && y == top) {
                y = top = std::max(top - 1, 0);
                dx = 1 - 2 * flag;
                dy = 0;
            } else if (dy == 1 && y == bottom) {
                y = bottom = std::min(bottom + 1, lastY);
                dx = 2 * flag - 1;
                dy = 0;
            } else {
                x += dx;
                y += dy;
            }
        }
    }

    void rasterScan() {
        uint32_t flag = pps.sliceGroupChangeDirection;
        for (uint32_t unit = 0; unit < size(); unit++) {
            map[unit] = uint8_t(unit < upperLeftSize() ? flag : 1 - flag);
        }
    }

    void wipe() {
        uint32_t flag = pps.sliceGroupChangeDirection, count = 0;
        for (uint32_t x = 0; x < width; x++) {
            for (uint32_t y = 0; y < height; y++) {
                map[y * width + x] = uint8_t(count++ < upperLeftSize() ? flag : 1 - flag);
            }
        }
    }

    void build() {
        switch (pps.sliceGroupMapType) {
            case 0:
                return interleaved();
            case 1:
                return dispersed();
            case 2:
                return foreground();
            case 3:
                return boxOut();
            case 4:
                return rasterScan();
            case 5:
                return wipe();
            // A list shorter than the map leaves the rest in group 0.
            case 6:
                std::copy_n(pps.sliceGroupId.begin(), std::min(pps.sliceGroupId.size(), map.size()),
                            map.begin());
        }
    }
};

}  // namespace

std::vector<uint8_t> h264SliceGroupMap(const H264SeqParamSet& sps, const H264PicParamSet& pps,
                                       const H264SliceHeader& header) {
    uint32_t width = sps.widthInMbs, units = width * sps.heightInMapUnits;
    std::vector<uint8_t> unitMap(units);
    // 64 bits hold the product. The limit to `units` keeps `upperLeftSize` from wrapping below 0
    // and lets `boxOut` end.
    uint64_t changed = uint64_t(header.sliceGroupChangeCycle) * pps.sliceGroupChangeRate;
    MapBuilder{pps, width, sps.heightInMapUnits, uint32_t(std::min<uint64_t>(changed, units)), unitMap}
        .build();
    if (sps.frameMbsOnly || header.field) return unitMap;

    // A map unit is a pair of macroblocks: one above the other.
    std::vector<uint8_t> map(size_t(units) * 2);
    // MBAFF numbers a pair 2n and 2n + 1. Otherwise rows pair up: at width 10, addresses 25 and 35
    // both read unit 15.
    for (uint32_t address = 0; address < map.size(); address++) {
        map[address] = sps.mbAdaptiveFrameField ? unitMap[address / 2]
                                                : unitMap[address / (2 * width) * width + address % width];
    }
    return map;
}
