/*
 * Feeds coded pictures to video objects, through streams and through frames embedded in the movie,
 * and compares single pixels of what the player draws. The films are put together tag by tag, so
 * that each test knows which picture is due at which time. The colours to expect come from flat or
 * simply patterned pictures and, for VP6, from decoders that run beside the player. The last test
 * takes the H.263 encoder alone and looks at what it drops.
 */
#include "media/pipeline/h263_video_encoder.h"
#include "media/video/vp6/vp6.h"
#include "player/movie/movie.h"
#include "tests/media/video/stream_file.h"
#include "tests/net/streaming/cinema.h"

// What video objects show: of streams, and of the movie's own frames.
namespace {

// Red and green above, blue and black below. Stretched to the object's 64 by 48, they meet at x =
// 32 and y = 24.
std::string quarters() {
    return screenFrame(32, 32, [](int x, int y) {
        return y < 16 ? (x < 16 ? 0xFF0000 : 0x00FF00) : (x < 16 ? 0x0000FF : 0);
    });
}

TEST(VideoObject, isDrawnLikeAnyOtherObject) {
    // x and y are points on the stage. With _xscale = 200, x = 50 is 25 in the object and still
    // red; with _x = 64 and _xscale = -100, x = 10 is 54 and so in the right half. Half of 0000FF
    // over white gives 8080FF. Smoothing at x = 31 mixes three parts of red with one of green: the
    // pixel's centre, 31.5, lies at 15.75 in the picture, a quarter of the way from the centre of
    // column 15 to that of column 16.
    const struct {
        const char* script;
        int x, y;
        uint32_t color;
    } cases[] = {
        {"", 50, 10, 0x00FF00},
        {"screen._xscale = 200", 50, 10, 0xFF0000},
        {"screen._x = 64; screen._xscale = -100", 10, 40, 0},
        {"screen._x = 48; screen._rotation = 90", 40, 50, 0x00FF00},
        {"screen._alpha = 50", 10, 40, 0x8080FF},
        {"", 31, 10, 0xFF0000},
        {"screen.smoothing = true", 31, 10, 0xBF4000},
        {"at(200, function() { screen.clear(); })", 10, 10, 0xFFFFFF},
        {"at(200, function() { ns.close(); screen.attachVideo(null); })", 10, 10, 0xFF0000},
        {"screen.attachVideo(null)", 10, 10, 0xFFFFFF},
        {"screen.attachVideo({})", 10, 10, 0xFF0000},
        {"\n#place video other 3 80 0\nat(200, function() { other.attachVideo(ns); })", 90, 40, 0x0000FF},
        {"\n#box hole 20 20 000000\n#place hole - 1 0 0 clip=2\n", 50, 10, 0xFFFFFF},
        {"\n#box hole 20 20 000000\n#place hole - 1 0 0 clip=2\n", 10, 10, 0xFF0000},
        {"_root.filters = [new zindo.filters.BlurFilter(2, 2)]", 50, 10, 0x00FF00},
        {R"(at(200, function() {
            var copy = new zindo.display.BitmapData(64, 48);
            copy.draw(screen);
            createEmptyMovieClip("c", 9).attachBitmap(copy, 1);
            c._x = 80; }))",
         130, 10, 0x00FF00},
    };
    // The grey picture comes first, so that the colours also prove the change to the second at 60
    // ms. Whatever at(200, ...) does finds the quarters already shown.
    const std::string film = zmsFile(zmsTag(9, 0, flatScreenFrame(0x777777)) + zmsTag(9, 60, quarters()));
    for (const auto& c : cases) {
        Cinema cinema(std::string("ns.play('a');") + c.script + ";\n", {file("a", film)});
        cinema.play(300);
        EXPECT_TRUE(isNear(cinema.pixel(c.x, c.y), c.color)) << c.script;
    }
}

// A picture of one colour, as a camera's encoder makes it.
std::string h263Frame(H263VideoEncoder& encoder, int width, uint8_t blue) {
    // Three bytes a pixel, blue first. The other two stay 100, so blue = 20 gives 0x646414.
    std::vector<uint8_t> pixels(size_t(width * 48 * 3), 100);
    for (size_t i = 0; i < pixels.size(); i += 3) pixels[i] = blue;
    return std::string(asText(
        encoder.encodeFrame({width, 48, pixels.data()}, {.keyFrameInterval = 3, .quality = 100})->payload));
}

TEST(VideoObject, followsChangesOfSizeAndCodec) {
    H263VideoEncoder encoder;
    std::string tags = zmsTag(9, 0, h263Frame(encoder, 64, 20));
    // The length is given because the bytes contain zeros, at which the string would otherwise
    // end.
    tags += zmsTag(9, 100, std::string("\x22\0\0\x84\0\0\0\x20\x80", 9));  // a picture of 0 by 0
    tags += zmsTag(9, 200, h263Frame(encoder, 64, 200));
    tags += zmsTag(9, 400, h263Frame(encoder, 128, 60));
    // The data at 600 ms are no picture, so that of 400 ms has to stay until another codec takes
    // over at 800 ms.
    tags += zmsTag(9, 600, "\x22???") + zmsTag(9, 800, flatScreenFrame(0x646464));
    Cinema cinema(
        "trace(screen.width); ns.play('a'); setInterval(function() { trace(screen.width); }, 200); delete "
        "ns.onStatus;",
        {file("a", zmsFile(tags))});
    // Looks at 150, 350, 550, 750 and 950 ms. The first look comes after the picture of 0 by 0 and
    // still finds 20; the second 60 comes after the useless data.
    for (const uint32_t blue : {20, 200, 60, 60, 100}) {
        cinema.play(150);
        EXPECT_TRUE(isNear(cinema.pixel(), 0x646400 | blue, 6)) << blue;
        cinema.play(50);
    }
    cinema.play(30);
    // One width before any picture, then one every 200 ms. The 128 at 800 ms shows that the data
    // of 600 ms have not changed it.
    EXPECT_EQ(cinema.trace(), "undefined 64 64 128 128 16 ");
}

// What lies above the object uncovers it while the stream waits at the end of such a run.
TEST(VideoObject, keepsItsPictureWhileOthersAreOnlyDecoded) {
    // Pictures between these two marks are decoded but not shown. The first mark needs its length
    // because it ends in a zero byte.
    const std::string begin("\x52\0", 2), end = "\x52\1";
    H263VideoEncoder encoder;
    // 20, 200 and 60 are 0x14, 0xC8 and 0x3C, so both codecs have to show the same colours. Braces
    // evaluate in order, so the encoder, whose frames may build on earlier ones, makes them in the
    // order of play.
    const std::string runs[][3] = {
        {h263Frame(encoder, 64, 20), h263Frame(encoder, 64, 200), h263Frame(encoder, 64, 60)},
        {flatScreenFrame(0x646414), flatScreenFrame(0x6464C8), flatScreenFrame(0x64643C)}};
    for (const auto& [shown, decoded, next] : runs) {
        // All tags but the last are due at 0, then nothing comes until 600 ms. The cover moves
        // away at 300 ms, so at 500 ms the object has to draw the shown picture again, not the
        // decoded one.
        const std::string tags = zmsTag(9, 0, shown) + zmsTag(9, 0, begin) + zmsTag(9, 0, decoded) +
                                 zmsTag(9, 0, end) + zmsTag(9, 600, next);
        Cinema cinema(R"(
            var cover = createEmptyMovieClip("cover", 5);
            cover.beginFill(0); cover.lineTo(20, 0); cover.lineTo(20, 20); cover.lineTo(0, 20);
            ns.play("a"); at(300, function() { cover._x = 90; });)",
                      {file("a", zmsFile(tags))});
        cinema.play(500);
        EXPECT_TRUE(isNear(cinema.pixel(), 0x646414, 6));
        cinema.play(400);
        EXPECT_TRUE(isNear(cinema.pixel(), 0x64643C, 6));
    }
}

// One frame for the stream $film, which a tag 60 has to define: its number in 16 bits, then its
// data.
std::string frameTag(int number, const std::string& data) {
    return "#tag 61 $film" + hex(std::vector{uint16_t(number)}) + hex(std::vector(data.begin(), data.end())) +
           "\n";
}

// The first frame serves as alpha, too, which one frame has lost. All are due at once, so that only the last
// is shown.
TEST(VideoObject, showsVp6WithAndWithoutAlphaOfStreamsAndMovies) {
    Frames frames = readFrames(SOURCE_ROOT "/tests/media/video/vp6/streams/simple.vp6");
    frames.resize(3);
    // Works out the expected colours beside the player. It has to take all three frames in order,
    // as the later ones build on the first.
    const auto reference = vp6DecoderCreate();
    int32_t width, height;
    vp6DecoderSetPostProcessing(*reference, 1);
    vp6DecoderParseHeader(*reference, frames[0], width, height);
    for (const auto& frame : frames) vp6DecoderDecode(*reference, frame);
    ASSERT_EQ(vp6DecoderGetFrame(*reference, nullptr, width, height), Vp6Result::kOk);
    const auto alpha = vp6DecoderCreate();
    vp6DecoderSetPostProcessing(*alpha, 1);
    vp6DecoderDecode(*alpha, frames[0]);
    ASSERT_EQ(vp6DecoderGetFrame(*alpha, nullptr, width, height), Vp6Result::kOk);
    // The byte \x84 in the stream's tags takes 8 off the width and 4 off the height. Tag 60 gets
    // the size after this cut, and wanted is made in that size, too.
    width -= 8;
    height -= 4;

    for (const int codec : {4, 5}) {
        std::string tags, movieFrames;
        for (int i = 0; i < 3; ++i) {
            std::string data(asText(frames[i]));
            // With codec 5 the size of the colour data goes first, in three bytes, and so tells
            // where the alpha data begin.
            if (codec == 5)
                data = number(data.size(), 3) + data + (i == 1 ? "" : std::string(asText(frames[0])));
            tags += zmsTag(9, 0, number((i ? 0x20 : 0x10) | codec, 1) + "\x84" + data);
            movieFrames += frameTag(i, data);
        }
        std::vector<uint32_t> wanted(size_t(width * height));
        // The luma of the second decoder serves as the alpha plane. Both rounds share the
        // reference, so this is set anew for each codec.
        reference->planes.a = codec == 5 ? alpha->planes.y : nullptr;
        reference->alphaStride = alpha->lumaStride;
        const BitmapDescriptor bitmap{RgbFormat::kArgb32, width, height, width * 4, wanted.data()};
        yuvConvertFrame(*reference, &bitmap);

        // The same pictures come either as frames of the movie, chosen by ratio=2, or from a
        // stream attached to an object without frames. The background is black, so that it adds
        // nothing where alpha lets it through.
        for (const bool isEmbedded : {false, true}) {
            Cinema cinema("\n#tag 9 00 00 00\n#tag 60 $film 03 00" +
                              hex(std::vector{uint16_t(width), uint16_t(height)}) + "02 0" +
                              std::to_string(codec) + "\n" + (isEmbedded ? movieFrames : "") +
                              "#place film film 3 0 0 ratio=2\nscreen.attachVideo(null);" +
                              (isEmbedded ? "" : "film.attachVideo(ns); ns.play('a');"),
                          {file("a", zmsFile(tags))});
            cinema.play(100);
            for (int i = 0; i < 20; ++i) {
                // Twenty points on a diagonal of the part that lies both in the picture and on the
                // stage of 160 by 100.
                const int x = i * std::min(width, 160) / 20, y = i * std::min(height, 100) / 20;
                ASSERT_TRUE(isNear(cinema.pixel(x, y), wanted[y * width + x], 1)) << codec << isEmbedded << i;
            }
        }
    }
}

// Colour and alpha are the same flat frame, so that all pixels should share one alpha. The script
// marks each level it meets in seen and counts the marks; grain would give more than 1.
TEST(VideoObject, theAlphaOfVp6HasNoGrain) {
    const std::string flat = fromHex("00 46 03 04 00");
    Cinema cinema(
        R"(ns.play("a"); at(200, function() {
            var copy = new zindo.display.BitmapData(64, 48, true, 0), seen = [];
            copy.draw(screen);
            for (var i = 0; i < 64 * 48; i++) seen[copy.getPixel32(i % 64, i / 64) >>> 24] = true;
            var levels = 0;
            for (var level in seen) levels++;
            trace(levels);
        });)",
        {file("a", zmsFile(zmsTag(9, 0, fromHex("15 00") + number(flat.size(), 3) + flat + flat)))});
    cinema.play(300);
    EXPECT_TRUE(cinema.trace().ends_with(" 1 "));
}

// Frame N paints block N of eight; the key frames 0 and 4 also clear the others. 2 and 5 never arrive.
TEST(VideoObject, decodesTheMoviesFramesFromTheLastKeyFrame) {
    // Eight blocks of 16 by 16 pixels fill the 128 by 16; each takes 16 * 16 * 3 = 768 bytes.
    std::string source = "#movie 8 128x16 50\n#tag 60 $film 08 00 80 00 10 00 00 03\n";
    for (const int number : {0, 1, 3, 4, 6, 7}) {
        std::string frame = screenHeader(number % 4 ? 0x23 : 0x13, 128, 16);
        for (int block = 0; block < 8; ++block) {
            // An empty entry leaves a block as it was. Key frames write all eight, 99 into their
            // own and 0 into the others.
            frame += counted(
                block == number || number % 4 == 0 ? packed(std::string(768, block == number ? 99 : 0)) : "");
        }
        source += frameTag(number, frame);
    }
    source += "#place film film 1\nstop();\n";
    for (int ratio = 1; ratio <= 11; ++ratio)
        source += "#frame\n#move 1 ratio=" + std::to_string(ratio) + "\n";
    Stage stage(source);
    // The jumps go back as well as forward. 7 starts from key frame 4 and adds 6 and 7, as 5 is
    // lost; going back to 5 leaves only 4. Ratio 11 counts as 11 - 8 = 3, hence 013.
    const std::pair<int, const char*> cases[] = {{0, "0"}, {2, "01"}, {3, "013"}, {7, "467"},
                                                 {5, "4"}, {6, "46"}, {1, "01"},  {11, "013"}};
    for (const auto& [frame, blocks] : cases) {
        stage.player->rootMovie->seekFrame(frame);
        stage.play(50);
        std::string painted;
        for (int block = 0; block < 8; ++block) {
            if (host::frame(stage.player->window()).data[block * 16 + 8] & 255) painted += char('0' + block);
        }
        EXPECT_EQ(painted, blocks) << frame;
    }
}

TEST(VideoEncoder, dropsFramesAboveItsBandwidthAndThenSendsAKeyFrame) {
    std::minstd_rand random(1);
    std::vector<uint8_t> pixels(64 * 48 * 3);
    H263VideoEncoder encoder;
    std::string types;
    size_t bytes = 0;
    for (int frame = 0; frame < 100; ++frame, host::step(100)) {
        // Noise hardly compresses, so the frames soon exceed the bandwidth. The fixed seed makes
        // each run the same.
        for (uint8_t& byte : pixels) byte = uint8_t(random());
        const auto message = encoder.encodeFrame(
            {64, 48, pixels.data()},
            {.keyFrameInterval = 50, .bandwidth = 8000, .quality = 80, .framesPerSecond = 10});
        // The upper four bits of the first byte tell the type: 1 is a key frame, 2 and 3 build on
        // earlier frames. A dash marks a dropped one.
        types += message ? char('0' + (message->payload[0] >> 4)) : '-';
        bytes += message ? message->payload.size() : 0;
    }
    EXPECT_TRUE(types.starts_with("1") && types.find("-1") != types.npos) << types;
    // Only another gap or a key frame may follow a gap.
    EXPECT_TRUE(types.find("-2") == types.npos && types.find("-3") == types.npos) << types;
    // 100 frames of 100 ms take 10 s, and 8000 bytes a second make 80000.
    EXPECT_NEAR(double(bytes), 80000, 25000);
}

}  // namespace
