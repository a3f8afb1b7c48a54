/*
 * Builds the events for scripts as AMF messages: the handler's name, then one array of named
 * values. Each build function makes an Event, writes its pairs in order and ends with finish,
 * which closes the array and moves the bytes out. The members of nested objects are written by
 * callbacks between an object's marker and its end, and for text these read the sample's boxes as
 * they write, so the order of the calls is the order of the bytes. Only AMF3 messages can carry
 * byte arrays, so pictures are replaced or left out in the others.
 */
#include "media/pipeline/container/mp4_events.h"

#include <algorithm>
#include <iterator>

#include "media/pipeline/container/mp4_parser.h"
#include "net/amf/stream.h"

namespace {

class Event : public AmfDataWriter {
  public:
    Event(std::string_view handler, DataEncoding encoding) : isAmf3(encoding == DataEncoding::kAmf3) {
        // An AMF3 message starts with this byte, and what follows is still AMF0 until a marker
        // switches.
        if (isAmf3) writeU8(0);
        writeStringValue(handler);
        // The number of pairs is not known yet. For this kind of array the count is only a hint,
        // and the end marker that finish writes decides.
        beginArray(Amf0Marker::kEcmaArray, 0);
    }
    MediaMessage finish() {
        endObject();
        // The bytes are moved out, so the event must not be written to afterwards.
        return {.type = isAmf3 ? MediaMessage::kAmf3Data : MediaMessage::kData, .payload = std::move(bytes)};
    }

    void number(std::string_view key, double value) {
        writeString(key);
        writeNumberValue(value);
    }
    void text(std::string_view key, std::string_view value) {
        writeString(key);
        writeStringValue(value);
    }
    template <class Members>
    void object(std::string_view key, Members writeMembers) {
        writeString(key);
        writeMarker(Amf0Marker::kObject);
        writeMembers();
        endObject();
    }
    // An array with an object for each item.
    template <class Items, class Members>
    void objects(std::string_view key, const Items& items, Members writeMembers) {
        writeString(key);
        // This kind of array has no end marker. Its count must be exact, which is why the items
        // have to be complete before the first is written.
        beginArray(Amf0Marker::kStrictArray, std::size(items));
        for (const auto& item : items) {
            writeMarker(Amf0Marker::kObject);
            writeMembers(item);
            endObject();
        }
    }

    void beginArray(Amf0Marker marker, size_t count) {
        writeMarker(marker);
        writeU32(uint32_t(count));
    }
    void writeByteArray(std::span<const uint8_t> data) {
        // The switch holds for the next value only; after the byte array AMF0 goes on by itself.
        // Call this only when isAmf3 is set.
        writeMarker(Amf0Marker::kSwitchToAmf3);
        writeU8(kAmf3ByteArray);
        // The low bit says that the bytes follow here, the rest is their number: 100 bytes are
        // written as 201. In 29 bits that leaves room for fewer than 2^28 bytes.
        writeU29(uint32_t(data.size() * 2 + 1));
        writeBytes(data);
    }

    const bool isAmf3;
};

// Its bytes are Latin-1.
std::string fourCcToUtf8(FourCc code) {
    std::string text;
    for (int shift = 24; shift >= 0; shift -= 8) {
        const uint8_t letter = uint8_t(code >> shift);
        // A zero byte ends a type that has fewer than four letters.
        if (!letter) break;
        // Bytes from 80 up take two in UTF-8: A9 becomes C2 A9.
        if (letter >= 0x80) text.push_back(char(0xC0 | letter >> 6));
        text.push_back(char(letter >= 0x80 ? 0x80 | (letter & 0x3F) : letter));
    }
    return text;
}

std::string languageText(uint16_t code) {
    std::string text;
    // Three letters of five bits, 1 being `a`: 15C7 holds 5, 14 and 7, which is `eng`. A 0 becomes
    // a space, so the text always has three characters.
    for (const int shift : {10, 5, 0})
        text.push_back(code >> shift & 31 ? char(0x60 + (code >> shift & 31)) : ' ');
    return text;
}

void writeTextBox(Event& event, const Mp4TextBox& box) {
    event.number("top", box.top);
    event.number("left", box.left);
    event.number("bottom", box.bottom);
    event.number("right", box.right);
}

void writeTextStyle(Event& event, const Mp4TextStyle& style) {
    event.number("startchar", style.startChar);
    event.number("endchar", style.endChar);
    event.number("fontid", style.fontId);
    event.number("facestyleflags", style.faceFlags);
    event.number("fontsize", style.fontSize);
    event.number("textcolor", style.textColor);
}

// --- onMetaData

void writeCodecs(Event& event, const Mp4Movie& movie) {
    for (const Mp4Track& track : movie.tracks) {
        if (!track.plays()) continue;
        // The first description stands for the whole track. Whether it is picture or sound is told
        // by what was filled in: a size, or else a sample rate.
        const Mp4SampleDescription& first = track.descriptions[0];
        if (first.width && first.height) {
            event.number("width", uint32_t(first.width));
            event.number("height", uint32_t(first.height));
            event.text("videocodecid", fourCcToUtf8(first.type));
        } else if (first.sampleRate > 0) {
            event.text("audiocodecid", fourCcToUtf8(first.type));
        }
    }
    if (movie.avcSelected) {
        event.number("avcprofile", movie.avcProfile);
        event.number("avclevel", movie.avcLevel);
    }
    if (movie.aacSelected) event.number("aacaot", movie.aacObjectType);
}

void writeSeekPoints(Event& event, std::span<const Mp4Sample> samples, size_t trackIndex) {
    // Collected first, because the array needs its count before its items.
    std::vector<Mp4Sample> keys;
    std::ranges::copy_if(samples, std::back_inserter(keys), [&](const Mp4Sample& sample) {
        return sample.isKey && sample.isPicture() && sample.trackIndex == trackIndex;
    });
    event.objects("seekpoints", keys, [&](const Mp4Sample& key) {
        event.number("time", key.timeMs / 1000.0);
        event.number("offset", double(key.offset));
    });
}

void writeRates(Event& event, const Mp4Movie& movie, std::span<const Mp4Sample> samples) {
    for (size_t index = 0; index < movie.tracks.size(); ++index) {
        const Mp4Track& track = movie.tracks[index];
        if (track.plays() && track.isVideo) {
            // Taken from the first run alone: a timescale of 30000 and 1001 ticks give 29.97.
            // Where the length of pictures changes, this is the rate at the start. The track must
            // have at least one run.
            event.number("videoframerate", double(track.timescale) / track.timeRuns[0].ticks);
            // Without that list any picture can be a start, and no seek points are written.
            if (!track.syncSamples.empty()) writeSeekPoints(event, samples, index);
        } else if (track.plays() && track.isAudio) {
            event.number("audiosamplerate", track.descriptions[0].sampleRate);
            event.number("audiochannels", track.descriptions[0].channelCount);
        }
    }
}

// Answers how many tags it has written: pictures of one kind that follow each other are one array.
size_t writeTagValue(Event& event, std::span<const Mp4MetadataTag> tags) {
    // There must be at least one tag.
    const Mp4MetadataTag& tag = tags[0];
    const bool isPicture = tag.dataType == Mp4MetadataTag::kJpeg || tag.dataType == Mp4MetadataTag::kPng;
    if (isPicture && event.isAmf3) {
        auto isOther = [&](const auto& each) {
            return each.type != tag.type || each.dataType != tag.dataType;
        };
        // Two JPEG pictures followed by a PNG give an array of two and the answer 2; the PNG is
        // left for the next call. The first tag always matches itself, so the answer is never 0.
        const std::span alike(tags.begin(), std::ranges::find_if(tags, isOther));
        event.beginArray(Amf0Marker::kStrictArray, alike.size());
        for (const Mp4MetadataTag& each : alike) event.writeByteArray(asBytes(each.bytes));
        return alike.size();
    }
    if (isPicture) {
        // AMF0 has no byte array, so each picture is a 0 under its own key.
        event.writeNumberValue(0);
    } else if (tag.dataType == Mp4MetadataTag::kText) {
        event.writeStringValue(tag.bytes);
    } else {
        // A single integer is written as a plain number, several as an array, and none as an empty
        // array.
        if (tag.integers.size() != 1) event.beginArray(Amf0Marker::kStrictArray, tag.integers.size());
        for (const int32_t integer : tag.integers) event.writeNumberValue(integer);
    }
    return 1;
}

void writeTags(Event& event, std::span<const Mp4MetadataTag> tags) {
    event.writeString("tags");
    // May be more than the pairs that follow, since pictures can share one; the end marker counts
    // here.
    event.beginArray(Amf0Marker::kEcmaArray, tags.size());
    while (!tags.empty()) {
        const uint16_t language = tags[0].language;
        // Language 0 adds nothing to the key; otherwise a type `titl` in English becomes
        // `titl-eng`.
        event.writeString(fourCcToUtf8(tags[0].type) + (language ? "-" + languageText(language) : ""));
        // Moves on by as many tags as were written. That is at least one, so the loop ends.
        tags = tags.subspan(writeTagValue(event, tags));
    }
    event.endObject();
}

void writeTextDefaults(Event& event, const Mp4SampleDescription& description) {
    event.number("displayflags", description.displayFlags);
    event.number("horizontaljustification", description.horizontalJustification);
    event.number("verticaljustification", description.verticalJustification);
    event.number("backgroundcolor", description.backgroundColor);
    event.object("defaulttextbox", [&] { writeTextBox(event, description.textBox); });
    event.object("defaultstyle", [&] { writeTextStyle(event, description.style); });
    if (description.fonts.empty()) return;
    event.objects("fonttable", description.fonts, [&](const Mp4SampleDescription::Font& font) {
        event.number("fontid", font.id);
        event.text("fontname", font.name);
    });
}

void writeTrackInfo(Event& event, const Mp4Track& track) {
    // In ticks of the timescale below, not in seconds: 90000 at 30000 is three seconds.
    event.number("length", double(track.duration));
    event.number("timescale", track.timescale);
    if (track.language) event.text("language", languageText(track.language));
    event.objects("sampledescription", track.descriptions, [&](const Mp4SampleDescription& description) {
        event.text("sampletype", fourCcToUtf8(description.type));
        // Style and fonts are given only for text that plays; for other tracks the type is all.
        if (track.plays() && track.isText) writeTextDefaults(event, description);
    });
}

// --- onTextData

struct KaraokeStep {
    // Braces evaluate from left to right, so the fields are read in the order in which they stand
    // in the box.
    static KaraokeStep read(BigEndianReader& in) { return {in.readU32(), in.readU16(), in.readU16()}; }
    uint32_t endTime;
    uint16_t startChar, endChar;
};

template <class Entry>
std::vector<Entry> readEntries(BigEndianReader& in) {
    std::vector<Entry> entries;
    // Stops at the end of the box even if the count promises more.
    for (uint16_t count = in.readU16(); count && in.remaining(); --count) entries.push_back(Entry::read(in));
    return entries;
}

void writeTextModifier(Event& event, Mp4Box& box, double timescale) {
    // A reference, so that the callbacks below all read on from the same place.
    BigEndianReader& in = box.body;
    auto writeRange = [&] {
        event.number("startchar", in.readU16());
        event.number("endchar", in.readU16());
    };
    // A box of any other type writes nothing, and the event goes on with the next one.
    switch (box.type) {
        case fourCc("styl"):
            return event.objects("style", readEntries<Mp4TextStyle>(in),
                                 [&](const Mp4TextStyle& style) { writeTextStyle(event, style); });
        case fourCc("hlit"):
            return event.object("highlight", writeRange);
        case fourCc("hclr"):
            return event.number("highlightcolor", in.readU32());
        case fourCc("krok"):
            return event.object("karaoke", [&] {
                // The start time stands before the steps in the box, so it must be read first.
                // Times are ticks of the track: 1500 at a timescale of 1000 is 1.5 seconds.
                event.number("starttime", in.readU32() / timescale);
                event.objects("highlight", readEntries<KaraokeStep>(in), [&](const KaraokeStep& step) {
                    event.number("endtime", step.endTime / timescale);
                    event.number("startchar", step.startChar);
                    event.number("endchar", step.endChar);
                });
            });
        case fourCc("dlay"):
            return event.number("scrolldelay", in.readU32() / timescale);
        case fourCc("href"):
            return event.object("hypertext", [&] {
                writeRange();
                // Each text has its length in the byte before it. Two statements keep the address
                // ahead of its description, as they are stored.
                event.text("url", decodeMp4Text(in.readUpTo(in.readU8())));
                event.text("alt", decodeMp4Text(in.readUpTo(in.readU8())));
            });
        case fourCc("tbox"):
            return event.object("textbox", [&] { writeTextBox(event, Mp4TextBox::read(in)); });
        case fourCc("blnk"):
            return event.object("blink", writeRange);
        case fourCc("twrp"):
            return event.number("wrapflag", in.readU8());
        case fourCc("drpo"):
            event.number("dropshadowoffsetx", in.readU16());
            return event.number("dropshadowoffsety", in.readU16());
        case fourCc("drpt"):
            return event.number("dropshadowalpha", in.readU16());
    }
}

}  // namespace

MediaMessage buildOnMetaData(const Mp4Movie& movie, std::span<const Mp4Sample> samples,
                             DataEncoding encoding) {
    Event event("onMetaData", encoding);
    double duration = 0;
    for (const Mp4Track& track : movie.tracks) {
        // The longest track that plays sets the duration; one that is not selected cannot stretch
        // it.
        if (track.plays()) duration = std::max(duration, endOf(movie, track));
    }
    event.number("duration", duration);
    event.number("moovposition", double(movie.moovPosition));
    writeCodecs(event, movie);
    writeRates(event, movie, samples);
    if (!movie.tags.empty()) writeTags(event, movie.tags);
    if (!movie.chapters.empty()) {
        event.objects("chapters", movie.chapters, [&](const Mp4Movie::Chapter& chapter) {
            // Chapters count in the movie's timescale, not a track's. The cast keeps the fraction:
            // 4500 at 1000 is 4.5.
            event.number("time", double(chapter.startTime) / movie.timescale);
            event.text("title", chapter.title);
        });
    }
    if (!movie.downloadRates.empty()) {
        event.objects("progressivedownloadinfo", movie.downloadRates,
                      [&](const Mp4Movie::DownloadRate& each) {
                          event.number("rate", each.rate);
                          event.number("initialdelay", each.initialDelay);
                      });
    }
    // Tracks that do not play are listed too, so that a track's place here is the `trackid` of the
    // text and image events.
    event.objects("trackinfo", movie.tracks, [&](const Mp4Track& track) { writeTrackInfo(event, track); });
    return event.finish();
}

MediaMessage buildOnTextData(const Mp4Movie& movie, uint8_t trackIndex, std::span<const uint8_t> sample,
                             DataEncoding encoding) {
    Event event("onTextData", encoding);
    BigEndianReader in(sample);
    event.number("trackid", trackIndex);
    // The sample is a length of two bytes, the text and then boxes that modify it. The text is cut
    // to what is there, and the loop reads on right behind it.
    event.text("text", decodeMp4Text(in.readUpTo(in.readU16())));
    while (std::optional<Mp4Box> box = readBox(in)) {
        writeTextModifier(event, *box, movie.tracks[trackIndex].timescale);
    }
    return event.finish();
}

MediaMessage buildOnImageData(uint8_t trackIndex, std::span<const uint8_t> sample, DataEncoding encoding) {
    Event event("onImageData", encoding);
    event.number("trackid", trackIndex);
    // In AMF0 the event tells only which track has a new image, without its bytes.
    if (event.isAmf3) {
        event.writeString("data");
        event.writeByteArray(sample);
    }
    return event.finish();
}

MediaMessage buildOnXmpData(std::string_view packet, DataEncoding encoding) {
    Event event("onXMPData", encoding);
    // The packet goes out whole as one string; nothing in it is parsed here.
    event.text("data", packet);
    return event.finish();
}
