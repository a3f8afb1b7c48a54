/*
 * Runs films through the decoder and compares the pictures that come out, each known by a single
 * pixel. videoOf() reads the video messages of a film; play() feeds them in order and takes each
 * picture as it becomes ready. The tests cut, change, join or skip messages and expect the
 * pictures of the untouched film, a known part of them or a known number. One goes through
 * VideoPlayback and a player's stage instead.
 */
#include <gtest/gtest.h>

#include <random>

#include "display/display_object.h"
#include "media/pipeline/avc_video_decoder.h"
#include "media/pipeline/container/container.h"
#include "net/streaming/video_playback.h"
#include "player/movie/movie.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/net/streaming/cinema.h"

namespace {

using Messages = std::vector<MediaMessage>;
constexpr size_t kHeaderSize = 5;

// The configuration, fifty frames, the end.
Messages videoOf(const char* name) {
    MediaMemorySource source;
    source.append(asBytes(mediaFile(name)));
    source.finish();
    Container::Opening opening;
    const auto container = Container::open(source, {}, opening);
    Messages messages;
    for (MediaMessage message; container->next(message) == Container::Reading::kMessage;) {
        if (message.type == MediaMessage::kVideo) messages.push_back(message);
    }
    return messages;
}

// Needs a width above 0. The second fetch overwrites the first, so the result is the top right
// pixel, read after going back up from the bottom row.
uint32_t lastPixelOf(VideoDecoder& decoder) {
    std::vector<uint32_t> row(size_t(decoder.width()));
    decoder.fetchRow(0, decoder.height() - 1, decoder.width(), row.data());
    decoder.fetchRow(0, 0, decoder.width(), row.data());
    return row.back();
}

// The pixels of the pictures that come out.
std::vector<uint32_t> play(VideoDecoder& decoder, const Messages& messages, bool shows = true) {
    std::vector<uint32_t> pixels;
    for (const MediaMessage& message : messages) {
        // One message may yield no picture or several; takePicture() uses up the one that was
        // ready, which lets the loop end.
        for (decoder.decodeMessage(message); decoder.nextPictureTime();) {
            decoder.takePicture();
            if (shows) decoder.showDecoded();
            if (decoder.width()) pixels.push_back(lastPixelOf(decoder));
        }
    }
    return pixels;
}

std::vector<uint32_t> play(const Messages& messages) {
    AvcVideoDecoder decoder;
    return play(decoder, messages);
}

TEST(AvcDecoder, takesUnitsThatGoOnInTheNextMessage) {
    const Messages whole = videoOf("film.mp4");
    Messages split{whole.front()};
    for (const MediaMessage& frame : std::span(whole).subspan(1, 50)) {
        for (size_t at = kHeaderSize; at < frame.payload.size(); at += 3) {
            std::vector<uint8_t>& piece = split.emplace_back(frame).payload;
            // Keeps the header and up to three bytes: a payload of 12 gives the bytes 5 to 7, 8 to
            // 10 and 11. The end is cut first, as erasing would shift the positions.
            piece.resize(std::min(piece.size(), at + 3));
            piece.erase(piece.begin() + kHeaderSize, piece.begin() + long(at));
        }
    }
    // The frames were taken without the film's own end, so a message of a header alone closes
    // them.
    split.push_back({.type = MediaMessage::kVideo, .payload = {0x27, 1, 0, 0, 0}});
    EXPECT_EQ(play(whole).size(), 50u);
    EXPECT_EQ(play(split), play(whole));
}

TEST(AvcDecoder, givesAPictureAtOnceWhenNoneCanPrecedeIt) {
    const Messages frames = videoOf("film.mp4");
    AvcVideoDecoder decoder;
    std::vector<uint32_t> pixels;
    for (size_t i = 0; i + 1 < frames.size(); ++i) {
        decoder.decodeMessage(frames[i]);
        // A picture held back is fetched once it is due by the time of the next message, without
        // waiting for that message.
        while (decoder.keptBackTime() && *decoder.keptBackTime() <= frames[i + 1].timestamp) {
            decoder.bringForward();
            ASSERT_TRUE(decoder.nextPictureTime()) << i;
            decoder.takePicture();
            decoder.showDecoded();
            pixels.push_back(lastPixelOf(decoder));
        }
        // Message 0 is the configuration, so i frames are decoded by now and at most two are still
        // held back.
        EXPECT_LE(i, pixels.size() + 2);
    }
    EXPECT_EQ(pixels, play(frames));
}

TEST(AvcDecoder, ignoresFramesAfterAConfigurationThatItRefuses) {
    const std::pair<size_t, uint8_t> changes[] = {
        {0, 2}, {1, 244}, {5, 0}, {6, 9}};  // version, profile, sets
    for (const auto& [place, value] : changes) {
        Messages messages = videoOf("film.mp4");
        messages[0].payload[kHeaderSize + place] = value;
        EXPECT_TRUE(play(messages).empty()) << place;
    }
}

TEST(AvcDecoder, showsOnlyWholePicturesAfterAJump) {
    const Messages whole = videoOf("open.mp4");
    // Starts behind the configuration and the first frame, so it finds the next key frame, which
    // is picture 20.
    const auto key = std::ranges::find_if(whole.begin() + 2, whole.end(), [](const MediaMessage& message) {
        return VideoFormat{message.payload[0]}.frameType() == VideoFormat::kKeyFrame;
    });
    AvcVideoDecoder decoder;
    const std::vector<uint32_t> all = play(decoder, whole);
    decoder.flushPictures();
    const std::vector<uint32_t> later = play(decoder, Messages(key, whole.end()));
    EXPECT_EQ(later, std::vector(all.begin() + 20, all.end()));
}

// As live streams do that catch up.
TEST(AvcDecoder, showsOnlyWholePicturesAfterSkippingSome) {
    constexpr int32_t kPictures = 50, kPictureMs = 40, kSkippedFrom = 25, kKeyFrame = kPictures + 20;
    const Messages whole = videoOf("open.mp4");
    VideoPlayback video;
    video.add(whole.front());
    for (const int32_t start : {0, kPictures * kPictureMs}) {
        for (MediaMessage frame : std::span(whole).subspan(1, kPictures)) {
            frame.timestamp += start;
            video.add(std::move(frame));
        }
    }
    Cinema cinema("");
    VideoView::of(*cinema.player->rootMovie->displayObject->firstChild).attach(&video.source);
    for (int32_t i = 0; i < 2 * kPictures; ++i) {
        // i jumps from 25 to 70 with the stream: picture 20 of the second round, a key frame,
        // which has to appear at once.
        if (i == kSkippedFrom) video.skipTo((i = kKeyFrame) * kPictureMs);
        video.advance(i * kPictureMs, true, nullptr);
        cinema.play(kPictureMs);
        EXPECT_EQ(cinema.pictureNumber(), i % kPictures);
    }
}

TEST(AvcDecoder, losesNoPictureWhoseTimeIsOdd) {
    Messages messages = videoOf("film.mp4");
    messages[1].timestamp += 1000;
    EXPECT_EQ(play(messages).size(), 50u);
}

TEST(AvcDecoder, losesNoPictureAtANewConfiguration) {
    Messages joined = videoOf("film.mp4");
    // Without the end of the first film the new configuration arrives right after its last frame,
    // and pictures still held back then must come out as well.
    joined.pop_back();
    for (const MediaMessage& message : videoOf("tail.mov")) joined.push_back(message);
    EXPECT_EQ(play(joined).size(), 100u);
}

TEST(AvcDecoder, keepsThePictureThatIsShownWhateverIsDecoded) {
    const Messages messages = videoOf("film.mp4");
    const Messages start(messages.begin(), messages.begin() + 41),
        frames(messages.begin() + 1, messages.end() - 1);
    AvcVideoDecoder decoder;
    play(decoder, start);
    const uint32_t shown = lastPixelOf(decoder);
    for (const Messages& more : {frames, frames, videoOf("tail.mov")}) {
        // With false the pictures are taken but not shown, so each pixel read must still be the
        // old one, even when the other film brings its own configuration.
        for (const uint32_t pixel : play(decoder, more, false)) ASSERT_EQ(pixel, shown);
    }
    decoder.flushPictures();
    EXPECT_EQ(lastPixelOf(decoder), shown);
}

TEST(AvcDecoder, recoversFromDamageAndFlushes) {
    const Messages whole = videoOf("film.mp4");
    std::minstd_rand random(1);
    AvcVideoDecoder decoder;
    for (int round = 0; round < 40; ++round) {
        Messages damaged(whole.begin(), whole.begin() + 1 + long(random() % 51));
        for (int i = 0; i < 4; ++i) {
            // The first flip of every even round hits the configuration, since the factor is then
            // 0; the others may hit any message.
            std::vector<uint8_t>& payload = damaged[random() % damaged.size() * (i > 0 || round % 2)].payload;
            payload[random() % payload.size()] ^= uint8_t(1 << random() % 8);
        }
        // The pictures of this do not matter; what counts is that the same decoder afterwards
        // plays the undamaged film like a new one.
        play(decoder, damaged);
        decoder.flushPictures();
    }
    EXPECT_EQ(play(decoder, whole), play(whole));
}

}  // namespace
