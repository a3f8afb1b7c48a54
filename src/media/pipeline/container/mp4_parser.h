#pragma once

#include "media/pipeline/container/mp4_movie.h"

// Reads the boxes of an MP4 file up to the end of its movie box. Each is parsed in memory once all of it has
// arrived; boxes that say nothing of use, the media data among them, are passed over unread. Fragments are
// not played.
class Mp4Parser {
  public:
    enum class Result { kComplete, kNeedsData, kBroken };
    static Result parse(MediaDataSource& source, Mp4Movie& movie);  // from the start, into an empty movie

  private:
    // False: the file is broken. A box that ends too early reads as zeros, and ends the list that it is in.
    using Handler = bool (Mp4Parser::*)(Mp4Box& box);
    struct BoxKind;

    Mp4Parser(MediaDataSource& source, Mp4Movie& movie) : source_(source), movie_(movie) {}
    Result parseFile();
    static const BoxKind* kindOf(FourCc type);
    bool parseBox(Mp4Box& box);
    Mp4Track& track() { return movie_.tracks.back(); }
    uint64_t fileOffsetOf(std::span<const uint8_t> bytes) const;

    // --- mp4_parser.cpp
    bool readChildren(Mp4Box& box);
    bool readTrack(Mp4Box& box);
    bool readMeta(Mp4Box& box);
    bool readMovieHeader(Mp4Box& box);
    bool readMediaHeader(Mp4Box& box);
    bool readEdits(Mp4Box& box);
    bool readSizes(Mp4Box& box);
    bool readChunkRuns(Mp4Box& box);
    bool readTimeRuns(Mp4Box& box);
    bool readOffsetRuns(Mp4Box& box);
    bool readSyncSamples(Mp4Box& box);
    bool readChunkOffsets(Mp4Box& box);

    // --- mp4_descriptions.cpp
    bool readDescriptions(Mp4Box& box);
    bool readDescription(Mp4SampleDescription& description, BigEndianReader& entry);
    bool readVideoEntry(Mp4SampleDescription& description, BigEndianReader& entry);
    void readAudioEntry(Mp4SampleDescription& description, BigEndianReader& entry);
    bool readAvcConfig(Mp4SampleDescription& description, std::span<const uint8_t> record);
    void readStreamDescriptor(Mp4SampleDescription& description, BigEndianReader descriptors);
    void readAacConfig(Mp4SampleDescription& description, std::span<const uint8_t> bytes);

    // --- mp4_tags.cpp
    bool readDownloadRates(Mp4Box& box);
    bool readChapters(Mp4Box& box);
    bool readAssetString(Mp4Box& box);
    bool readItems(Mp4Box& box);

    MediaDataSource& source_;
    Mp4Movie& movie_;
    std::vector<uint8_t> loaded_;  // the body of the box at the top of the file that is being read
    uint64_t loadedOffset_ = 0;
    int depth_ = 0;
    uint8_t version_ = 0;  // of the box whose handler runs, when it has one
};

// A text of the file: UTF-8 up to a zero byte, or UTF-16 behind its mark.
std::string decodeMp4Text(std::span<const uint8_t> bytes);
