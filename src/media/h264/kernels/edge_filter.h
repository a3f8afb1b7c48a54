/*
 * Smooths an edge line by line, and only where the samples beside it differ by less than the
 * limits, so that real contours stay sharp. Strength 4 replaces samples by weighted means;
 * strengths 1 to 3 move them by a clamped correction. Each line is read into variables before it
 * is written, so that no result feeds into another of the same line.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "media/h264/kernels/tables.h"

// The filters that smooth the lines across an edge. `q` is the first sample behind the edge; `across` leads
// from one side to the other, `along` to the next line. Strides count samples.

H264EdgeThresholds h264EdgeThresholds(int indexA, int indexB, unsigned bitDepth);

// The comparisons are strict, so a limit of 0 turns the filter off even for equal samples.
template <class Sample>
inline bool h264IsEdgeSmooth(const Sample* q, ptrdiff_t across, const H264EdgeThresholds& limits) {
    int p0 = q[-across], p1 = q[-2 * across], q0 = q[0], q1 = q[across];
    return std::abs(p0 - q0) < limits.alpha && std::abs(p1 - p0) < limits.beta &&
           std::abs(q1 - q0) < limits.beta;
}

template <class Sample>
void h264FilterLuma(Sample* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                    const H264EdgeThresholds& limits) {
    for (int i = 0; i < lines; i++, q += along) {
        if (!h264IsEdgeSmooth(q, across, limits)) continue;
        int p0 = q[-across], p1 = q[-2 * across], p2 = q[-3 * across];
        int q0 = q[0], q1 = q[across], q2 = q[2 * across];
        bool flatP = std::abs(p2 - p0) < limits.beta, flatQ = std::abs(q2 - q0) < limits.beta;
        if (strength == 4) {
            // With an alpha of 40 the step must be below 12 for the long filter.
            bool isSmall = std::abs(p0 - q0) < (limits.alpha >> 2) + 2;
            if (flatP && isSmall) {
                // Only this branch reads a fourth sample on its side, so strength 4 needs four
                // samples on both sides of the edge.
                int p3 = q[-4 * across];
                q[-across] = Sample((p2 + 2 * (p1 + p0 + q0) + q1 + 4) >> 3);
                q[-2 * across] = Sample((p2 + p1 + p0 + q0 + 2) >> 2);
                q[-3 * across] = Sample((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
            } else {
                q[-across] = Sample((2 * p1 + p0 + q1 + 2) >> 2);
            }
            if (flatQ && isSmall) {
                int q3 = q[3 * across];
                q[0] = Sample((p1 + 2 * (p0 + q0 + q1) + q2 + 4) >> 3);
                q[across] = Sample((p0 + q0 + q1 + q2 + 2) >> 2);
                q[2 * across] = Sample((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
            } else {
                q[0] = Sample((2 * q1 + q0 + p1 + 2) >> 2);
            }
            continue;
        }
        // Each flat side allows one more: a limit of 2 with both sides flat gives 4. Strength must
        // be 1 to 3 here.
        int most = limits.clipping[strength], range = most + flatP + flatQ;
        // With 60, 60 before the edge and 70, 70 behind it, this is (40 - 10 + 4) >> 3 = 4; within
        // a range of 4 the inner samples become 64 and 66.
        int delta = std::clamp((4 * (q0 - p0) + p1 - q1 + 4) >> 3, -range, range);
        int middle = (p0 + q0 + 1) >> 1;
        // No clamp to the sample range is needed: the result lies between p1 and the mean of p2
        // and `middle`, all of them valid samples.
        if (flatP) q[-2 * across] = Sample(p1 + std::clamp((p2 + middle - 2 * p1) >> 1, -most, most));
        if (flatQ) q[across] = Sample(q1 + std::clamp((q2 + middle - 2 * q1) >> 1, -most, most));
        q[-across] = Sample(std::clamp(p0 + delta, 0, int(limits.most)));
        q[0] = Sample(std::clamp(q0 - delta, 0, int(limits.most)));
    }
}

template <class Sample>
void h264FilterChroma(Sample* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                      const H264EdgeThresholds& limits) {
    for (int i = 0; i < lines; i++, q += along) {
        if (!h264IsEdgeSmooth(q, across, limits)) continue;
        int p0 = q[-across], p1 = q[-2 * across], q0 = q[0], q1 = q[across];
        if (strength == 4) {
            q[-across] = Sample((2 * p1 + p0 + q1 + 2) >> 2);
            q[0] = Sample((2 * q1 + q0 + p1 + 2) >> 2);
            continue;
        }
        // Chroma has no flatness test; the fixed 1 lets a line move by one even where the table
        // says 0.
        int range = limits.clipping[strength] + 1;
        int delta = std::clamp((4 * (q0 - p0) + p1 - q1 + 4) >> 3, -range, range);
        q[-across] = Sample(std::clamp(p0 + delta, 0, int(limits.most)));
        q[0] = Sample(std::clamp(q0 - delta, 0, int(limits.most)));
    }
}
