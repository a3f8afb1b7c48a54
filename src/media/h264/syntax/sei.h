#pragma once

#include <cstdint>
#include <vector>

#include "media/h264/h264.h"
#include "media/h264/syntax/parameter_set_parser.h"

// What SEI messages tell the decoder: the structure of the next picture, the sequence that begins, and user
// data for the caller.

struct H264SeiState {
    static constexpr unsigned kMaxPayloads = 32;

    uint32_t picStruct = 0;
    bool picStructValid = false;  // it has timestamps: pictures take their display structure from it
    int bufferingSpsId = -1;      // set by a buffering period message, for the driver to take
    std::vector<H264SeiPayload> payloads;
};

// Reads all messages of an SEI NAL unit. `active` explains picture timing messages and may be null.
void h264ParseSei(H264BitReader, const H264SeqParamSets&, const H264SeqParamSet* active, H264SeiState&);
