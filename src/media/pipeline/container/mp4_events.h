#pragma once

#include "media/pipeline/container/mp4_samples.h"
#include "net/rtmp/media_message.h"

// What an MP4 file tells scripts, as the data messages that a server would send: a handler's name and one
// array of named values. Pictures are byte arrays, which only AMF3 has.

enum class DataEncoding { kAmf0, kAmf3 };

MediaMessage buildOnMetaData(const Mp4Movie& movie, std::span<const Mp4Sample> samples,
                             DataEncoding encoding);
MediaMessage buildOnTextData(const Mp4Movie& movie, uint8_t trackIndex, std::span<const uint8_t> sample,
                             DataEncoding encoding);
MediaMessage buildOnImageData(uint8_t trackIndex, std::span<const uint8_t> sample, DataEncoding encoding);
MediaMessage buildOnXmpData(std::string_view packet, DataEncoding encoding);
