#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/pipeline/container/mp4_box.h"

// What the movie box of an MP4 file says. Numbers are the file's own, and nothing here is known to agree with
// anything else: whoever walks the tables checks each step. Texts are UTF-8.

enum class Mp4SampleKind : uint8_t {
    kNone,  // cannot be played
    kAmf0Data,
    kAmf3Data,
    kVp6Video,
    kVp6AlphaVideo,
    kAvcVideo,
    kAvcConfig,
    kAvcEndOfSequence,
    kHidePictures,  // those that follow are only decoded,
    kShowPictures,  // until here
    kMp3Audio,
    kAacConfig,
    kAacAudio,
    kTimedText,
    kImage,
};

struct Mp4TextBox {
    static Mp4TextBox read(BigEndianReader& in) {
        return {in.readU16(), in.readU16(), in.readU16(), in.readU16()};
    }
    uint16_t top = 0, left = 0, bottom = 0, right = 0;
};

struct Mp4TextStyle {
    static Mp4TextStyle read(BigEndianReader& in) {
        return {in.readU16(), in.readU16(), in.readU16(), in.readU8(), in.readU8(), in.readU32()};
    }
    uint16_t startChar = 0, endChar = 0, fontId = 0;
    uint8_t faceFlags = 0, fontSize = 0;
    uint32_t textColor = 0;
};

struct Mp4SampleDescription {
    FourCc type = 0;
    Mp4SampleKind kind = Mp4SampleKind::kNone;
    uint32_t channelCount = 0;
    double sampleRate = 0;
    // Of the picture as it is shown: nothing turns or stretches it by the track's matrix.
    int32_t width = 0, height = 0;
    uint8_t vp6Crop = 0;        // what the picture lacks to whole blocks: at the right, at the bottom
    uint64_t configOffset = 0;  // in the file, of what the decoder needs first
    uint32_t configLength = 0;

    // Timed text
    struct Font {
        uint16_t id;
        std::string name;
    };
    uint32_t displayFlags = 0, backgroundColor = 0;
    uint8_t horizontalJustification = 0, verticalJustification = 0;
    Mp4TextBox textBox;
    Mp4TextStyle style;
    std::vector<Font> fonts;
};

struct Mp4Track {
    // Samples lie in chunks; from `firstChunk` (counted from 0) on, chunks are alike.
    struct ChunkRun {
        uint32_t firstChunk, samplesPerChunk, descriptionIndex;  // the last from 1
    };
    struct Run {
        uint32_t sampleCount;
        int32_t ticks;
    };
    // What the movie plays next of the track. Encoders name here by how much reordered pictures and the first
    // sound are late.
    struct Edit {
        uint64_t length;               // in ticks of the movie; 0: all that follows
        std::optional<int64_t> start;  // in the media, in the track's ticks; nothing: the track waits
    };

    bool isComplete() const {
        return timescale && duration && !descriptions.empty() && !timeRuns.empty() && hasSizes &&
               !chunkRuns.empty() && !chunkOffsets.empty();
    }
    bool plays() const { return isSelected && isComplete(); }

    bool isVideo = false, isAudio = false, isText = false;
    bool isSelected = false;
    uint32_t timescale = 0;  // ticks in a second
    uint64_t duration = 0;
    uint16_t language = 0;    // three letters of five bits
    std::vector<Edit> edits;  // none: all of the media plays, from the movie's start

    std::vector<Mp4SampleDescription> descriptions;
    std::vector<ChunkRun> chunkRuns;
    std::vector<uint64_t> chunkOffsets;
    bool hasSizes = false;
    uint32_t sampleCount = 0;
    uint32_t commonSize = 0;  // of all samples; 0: see `sizes`
    std::vector<uint32_t> sizes;
    std::vector<Run> timeRuns;          // from one sample to the next
    std::vector<Run> offsetRuns;        // from decoding to showing
    std::vector<uint32_t> syncSamples;  // key frames, counted from 1
};

struct Mp4MetadataTag {
    enum DataType : uint32_t { kImplicit = 0, kText = 1, kJpeg = 13, kPng = 14, kInteger = 21 };

    FourCc type = 0;
    DataType dataType = kText;
    uint16_t language = 0;
    std::vector<int32_t> integers = {};
    std::string bytes = {};  // the text, or the picture
};

struct Mp4Movie {
    struct Chapter {
        uint64_t startTime;
        std::string title;
    };
    struct DownloadRate {
        uint32_t rate, initialDelay;
    };

    uint64_t moovPosition = 0;
    uint32_t timescale = 0;
    std::vector<Mp4Track> tracks;
    std::vector<Mp4MetadataTag> tags;
    std::vector<Chapter> chapters;
    std::vector<DownloadRate> downloadRates;

    // Of several tracks with one codec the first plays.
    bool avcSelected = false, aacSelected = false, audioSelected = false, dataSelected = false;
    uint8_t avcProfile = 0, avcLevel = 0, aacObjectType = 0;
};
