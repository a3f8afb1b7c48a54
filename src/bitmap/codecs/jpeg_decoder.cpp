/*
 * Decodes a JPEG from memory with libjpeg, either straight to pixels or, when deblocking is
 * wanted, as raw components that go through jpegSmooth(). The constructor hooks up the callbacks,
 * readHeader() creates the decompressor and reads up to the picture, and decode() relies on both.
 * Library calls that may fail run inside guarded(), where a fatal error lands as a jump and
 * becomes false. Input that runs out, or a picture that takes too many scans, is no error: the
 * library is told that the picture ends there.
 */
#include "bitmap/codecs/jpeg_decoder.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "bitmap/codecs/jpeg_deblocking.h"
#include "bitmap/data/pixel.h"
#include "foundation/patience.h"
#include "memory/script_thread.h"
#include "raster/bitmap_surface.h"

namespace {

constexpr int kDeblockingMarker = JPEG_APP0 + 14;
// Each scan costs a pass over the picture, however few bytes it has.
constexpr int kMostScans = 500;
constexpr int64_t kMostPixelsOfScans = int64_t{4} << 30;  // 170 scans of a large photo, which has ten

// After the data comes "end of image" for ever, so a picture that is cut off is finished as well as can be.
boolean endOfData(j_decompress_ptr jpeg) {
    static constexpr JOCTET kEnd[] = {0xFF, JPEG_EOI};
    jpeg->src->next_input_byte = kEnd;
    jpeg->src->bytes_in_buffer = sizeof kEnd;
    return TRUE;
}

void skipData(j_decompress_ptr jpeg, long count) {
    // Clamped to what is left; when that is nothing, the library's next read goes to endOfData().
    const size_t skipped = std::min<size_t>(std::max(count, 0L), jpeg->src->bytes_in_buffer);
    jpeg->src->next_input_byte += skipped;
    jpeg->src->bytes_in_buffer -= skipped;
}

void limitScans(j_common_ptr common) {
    auto* jpeg = reinterpret_cast<j_decompress_ptr>(common);
    const int scans = jpeg->input_scan_number;
    const int64_t pixels = int64_t{jpeg->image_width} * jpeg->image_height;
    const bool isLost = script_thread::isCurrent() ? patience::isLost() : patience::isOver();
    // With an empty buffer the library asks endOfData() for more and gets the end marker, so what
    // earlier scans gave is kept. A picture of 6000 by 4000 pixels passes the pixel limit at scan
    // 179: 179 * 24,000,000 is just over 4,294,967,296.
    if (scans > kMostScans || scans * pixels > kMostPixelsOfScans || isLost) jpeg->src->bytes_in_buffer = 0;
}

// The library leaves inks as the file has them, inverted.
void cmykToPixels(uint32_t* row, uint32_t count) {
    // The bytes C, M, Y, K load as 0xKKYYMMCC; swapped and shifted they are 0x00CCMMYY, so cyan's
    // byte lands in red, magenta's in green and yellow's in blue. Being inverted, they already say
    // how much light is left.
    for (uint32_t& pixel : std::span(row, count))
        pixel = scalePixelAlphaDown(__builtin_bswap32(pixel) >> 8, pixel >> 24) | kOpaque;
}

}  // namespace

JpegDecoder::JpegDecoder(ImageBytes file, ImageBytes tables) : file_(file), tables_(tables) {
    jpeg_.err = jpeg_std_error(&errors_);
    jpeg_.client_data = this;
    // The library requires that this never returns.
    errors_.error_exit = [](j_common_ptr jpeg) {
        std::longjmp(static_cast<JpegDecoder*>(jpeg->client_data)->onError_, 1);
    };
    errors_.emit_message = [](j_common_ptr, int) {};
    // Starting a read must not move the position: readHeader() may call jpeg_read_header() twice
    // on one stream, and the second goes on where the first stopped.
    source_.init_source = source_.term_source = [](j_decompress_ptr) {};
    source_.fill_input_buffer = endOfData;
    source_.skip_input_data = skipData;
    source_.resync_to_restart = jpeg_resync_to_restart;
    progress_.progress_monitor = limitScans;
}

JpegDecoder::~JpegDecoder() {
    jpeg_destroy_decompress(&jpeg_);
}

template <class Step>
bool JpegDecoder::guarded(Step step) {
    // setjmp() answers 0 at first and 1 after a jump from error_exit. The jump is valid only while
    // this call is running, so each group of library calls needs a guarded() of its own.
    if (setjmp(onError_)) return false;
    step();
    return true;
}

void JpegDecoder::readFrom(ImageBytes stream) {
    constexpr uint8_t kOldPrefix[] = {0xFF, JPEG_EOI, 0xFF, 0xD8};  // that early tools wrote
    // The library wants FF D8 first. Dropping these four bytes leaves the FF D8 that follows them
    // as the start.
    if (stream.size() >= sizeof kOldPrefix && !std::memcmp(stream.data(), kOldPrefix, sizeof kOldPrefix))
        stream = stream.subspan(sizeof kOldPrefix);
    source_.next_input_byte = stream.data();
    source_.bytes_in_buffer = stream.size();
}

bool JpegDecoder::readHeader() {
    const bool isRead = guarded([this] {
        jpeg_create_decompress(&jpeg_);
        // Creating clears the struct except for err and client_data, so these two can only be set
        // afterwards.
        jpeg_.src = &source_;
        jpeg_.progress = &progress_;
        readFrom(tables_);
        if (source_.bytes_in_buffer) {
            jpeg_read_header(&jpeg_, FALSE);
            jpeg_abort_decompress(&jpeg_);  // keeps the tables
        }
        jpeg_save_markers(&jpeg_, kDeblockingMarker, 0xFFFF);
        readFrom(file_);
        // The file may itself begin with a stream of tables alone; then the picture has to follow
        // it.
        if (jpeg_read_header(&jpeg_, FALSE) == JPEG_HEADER_TABLES_ONLY) jpeg_read_header(&jpeg_, TRUE);
    });
    return isRead && size().isDecodable();
}

// The picture may name a strength of its own, which the one asked for scales.
uint32_t JpegDecoder::strength(uint32_t asked) const {
    constexpr char kRecord[] = {'Z', 'i', 'n', 'd', 'o', 0, 0};  // with its version
    uint32_t strength = asked;
    for (jpeg_saved_marker_ptr marker = jpeg_.marker_list; marker; marker = marker->next) {
        if (marker->data_length < sizeof kRecord + 2 || std::memcmp(marker->data, kRecord, sizeof kRecord))
            continue;
        const uint32_t own = marker->data[sizeof kRecord] << 8 | marker->data[sizeof kRecord + 1];
        // 256 stands for 1.0: an own strength of 512 asked for at 128 gives 256. Asking for 0
        // takes the file's own unscaled, and the last matching record wins.
        strength = asked ? std::min(own * asked / 256, 65535u) : own;
    }
    return strength;
}

bool JpegDecoder::decode(BitmapSurface* out, uint32_t deblocking) {
    const J_COLOR_SPACE space = jpeg_.jpeg_color_space;
    if (space == JCS_UNKNOWN || !out->create(kSurface32, size().width, size().height)) return false;
    const uint32_t wanted = strength(deblocking);
    if (wanted && (space == JCS_YCbCr || space == JCS_GRAYSCALE)) return decodeDeblocked(out, wanted);
    return guarded([&] { readPixels(out); });
}

void JpegDecoder::readPixels(BitmapSurface* out) {
    const bool isCmyk = jpeg_.out_color_space == JCS_CMYK;
    // The library has no conversion from CMYK to RGB, so those rows stay as they are and are
    // converted one by one below.
    if (!isCmyk) jpeg_.out_color_space = JCS_EXT_BGRA;
    jpeg_start_decompress(&jpeg_);
    for (int32_t y = 0; y < out->height; ++y) {
        JSAMPROW row = out->pixels + size_t(y) * out->rowBytes;
        jpeg_read_scanlines(&jpeg_, &row, 1);
        if (isCmyk) cmykToPixels(reinterpret_cast<uint32_t*>(row), out->width);
    }
}

int64_t JpegDecoder::quantizerSum(int table) const {
    const JQUANT_TBL* steps = jpeg_.quant_tbl_ptrs[table];
    return steps ? std::accumulate(steps->quantval, steps->quantval + DCTSIZE2, int64_t{0}) : 0;
}

bool JpegDecoder::decodeDeblocked(BitmapSurface* out, uint32_t strength) {
    jpeg_.out_color_space = jpeg_.jpeg_color_space;
    if (!guarded([this] { jpeg_start_decompress(&jpeg_); })) return false;
    // Coarser steps leave more to smooth.
    const int64_t luma = strength * quantizerSum(0) / 16384;
    const int64_t chroma = jpeg_.quant_tbl_ptrs[1] ? strength * (luma + quantizerSum(1)) / 16384 : luma;
    return jpegSmooth(jpeg_.output_components, luma, chroma, out, [this](uint8_t* samples) {
        // Every row has its own guarded(), so an error never jumps across jpegSmooth() and the
        // vectors it owns.
        return guarded([&] { jpeg_read_scanlines(&jpeg_, &samples, 1); });
    });
}
