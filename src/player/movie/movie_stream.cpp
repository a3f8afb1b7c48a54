#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/hash_table.h"
#include "memory/plain_account.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/ork1.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/stage_view.h"
#include "player/movie/content_kind.h"
#include "player/movie/damage.h"
#include "player/movie/definitions.h"
#include "player/movie/image_movie.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "security/security_manager.h"
#include "vm1/object/ork1_object.h"

static constexpr uint32_t kFileHeader = 8;

// --- From outside

void Movie::setTotalBytes(int32_t total) {
    totalBytes = total;
    if (displayList && !loading_) {
        displayList->loadingMovies.append(this);
        loading_ = true;
    }
}

void Movie::pushData(const uint8_t* data, uint32_t count) {
    if (ended_ || failed_) return;
    const PlainAccount::Scope work(player->gc);  // data arrives between the play steps
    bytesReceived += count;
    if (contentKind == kNothing) {
        uint32_t taken = std::min<uint32_t>(count, sizeof head_ - headCount_);
        std::copy_n(data, taken, head_ + headCount_);
        headCount_ += taken;
        data += taken;
        count -= taken;
        if (headCount_ < sizeof head_) return;
        recognize();
    }
    takeContent(data, count);
}

// The first bytes are there, or all there will ever be.
void Movie::recognize() {
    uint8_t head[sizeof head_];
    uint32_t count = headCount_;
    std::memcpy(head, head_, count);
    headCount_ = 0;
    contentKind = contentKindOf(head, count);
    failed_ = contentKind == kNothing;
    takeContent(head, count);
}

void Movie::takeContent(const uint8_t* data, uint32_t count) {
    if (contentKind == kMovie) {
        streamData(data, count);
        onDataAvailable();
    } else if (image_.size() + count > MovieBytes::kMaxSize / 4) {  // a server may never stop
        failed_ = true;
        image_ = {};
    } else if (contentKind != kNothing) {
        image_.insert(image_.end(), data, data + count);
    }
}

// A loaded sound plays as a movie without a picture.
static bool isPicture(Movie::ContentKind kind) {
    return kind > Movie::kMovie && kind != Movie::kMp3;
}

// The picture is there, or all of it that will ever come.
void Movie::endPicture() {
    if (!image_.empty()) feedImageMovie(*this, image_);
    image_ = {};
}

void Movie::endData() {
    if (ended_) return;
    const PlainAccount::Scope work(player->gc);
    if (contentKind == kNothing && !failed_) recognize();
    endPicture();
    ended_ = true;
    if (bytesReceived) totalBytes = int32_t(bytesReceived);  // which not every server tells before
    if (bytes) setKnownEnd(bytes->size());
    onDataAvailable();
    if (!isRoot() && lookAhead().breaksOff)
        failed_ = true;  // its loader hears that now, before the import ends
    if (contentKind == kNothing || failed_ || opened_) return;
    failed_ = true;  // whoever loads it hears of an error
    ::reportDamage(*this, "its header");
}

void Movie::loadComplete(bool success) {
    const bool hasWaited = start_ == Start::kWhenComplete;
    if (hasWaited) start_ = debug_calls::holdsBack(*this) ? Start::kWithStep : Start::kAtOnce;
    if (success) return endData();
    if (isRoot() && !image_.empty()) {
        endPicture();
        onDataAvailable();
        if (!damageThatEnds(*this).empty()) reportBreakOff(*this, bytesReceived);  // that is why
    }
    failed_ = ended_ = true;
    if (!isRoot()) return;
    if (bytes) setKnownEnd(bytes->size());
    onDataAvailable();  // what there is of it plays
}

// --- Bytes of the movie format

void Movie::streamData(const uint8_t* data, uint32_t count) {
    if (!bytes) {
        uint32_t taken = std::min(count, kFileHeader - headCount_);
        std::copy_n(data, taken, head_ + headCount_);
        headCount_ += taken;
        if (headCount_ < kFileHeader || !readFileHeader()) return;
        data += taken;
        count -= taken;
    }
    if (dataEnded_) return;
    if (inflater_) {
        inflateData(data, count);
    } else {
        appendData(data, count);
    }
}

bool Movie::readFileHeader() {
    TagReader header(head_, 3, kFileHeader);
    version = std::max<uint8_t>(header.readU8(), 1);
    caseSensitive = version > 6;
    uint32_t length = header.readU32();
    if (length) length = std::max(length, kFileHeader);
    auto newBytes = std::make_shared<MovieBytes>();
    if (!newBytes->reserve(length)) {
        failed_ = true;
        return false;
    }
    bytes = std::move(newBytes);
    if (isCompressedMovie(head_)) {
        inflater_.reset(new z_stream());
        failed_ = inflateInit(inflater_.get()) != Z_OK;
    }
    head_[0] = 'V';  // as it lies there now: not compressed
    appendData(head_, kFileHeader);
    definitions_ = TagReader(bytes->data(), kFileHeader, bytes->capacity());
    return true;
}

void Movie::appendData(const uint8_t* data, uint32_t count) {
    uint32_t available;
    uint8_t* room = bytes->room(count, &available);
    std::memcpy(room, data, available);  // what lies behind the movie's length is not part of it
    bytes->advance(available);
}

void Movie::inflateData(const uint8_t* data, uint32_t count) {
    constexpr uint32_t kStep = 1 << 16;
    z_stream& stream = *inflater_;
    stream.next_in = const_cast<Bytef*>(data);
    stream.avail_in = count;
    while (true) {
        uint32_t available;
        stream.next_out = bytes->room(kStep, &available);
        stream.avail_out = available;
        if (!available) return;
        int result = inflate(&stream, Z_SYNC_FLUSH);
        bytes->advance(available - stream.avail_out);
        dataEnded_ = result != Z_OK && result != Z_BUF_ERROR;
        if (dataEnded_) return setKnownEnd(bytes->size());
        if (stream.avail_out) return;  // all input is used
    }
}

// --- Reading what has arrived

void Movie::setKnownEnd(uint32_t end) {
    definitions_.end = std::min(definitions_.end, end);
    limitFrames(end);
}

void Movie::onDataAvailable() {
    if (!bytes || (!opened_ && (failed_ || !openMovie()))) return;
    readDefinitions();
    if (currentFrame < 0 && isPicture(contentKind) && !canShowPicture(*this)) {
        failed_ = true;  // whoever loads it hears of an error
        start_ = Start::kAtOnce;
        return;
    }
    if (!displayObject || player->playback.badContent || start_ != Start::kAtOnce) return;
    api_calls::dataArrived(*this);
    if (currentFrame < 0 && framesLoaded_ > 0) {
        // The scripts of the first frame run before anything moves on: a stop there must hold it.
        seekFrame(0);
        player->runActions(false);
        usesOrk2() ? api_calls::finishFrame(*player) : api_calls::executeQueued(*player);
    }
    if (currentFrame < 0) return;
    if (!(state & kLoadSent)) {
        state |= kLoadSent;
        dispatchClipEvent(kLoadEvent, 0, true);
    }
    dispatchClipEvent(kDataEvent, 0, true);
}

void Movie::startWithStep() {
    if (start_ == Start::kAtOnce) start_ = Start::kWithStep;
}

bool Movie::awaitsStep() const {
    return start_ == Start::kWithStep && displayObject && framesLoaded_;
}

// Its scripts run with the others of this step.
void Movie::startIfReady() {
    if (!awaitsStep() || debug_calls::holdsBack(*this)) return;
    start_ = Start::kAtOnce;
    api_calls::dataArrived(*this);
    if (currentFrame < 0) seekFrame(0);
    onDataAvailable();
    api_calls::movieStarted(*this);
}

// They are the first tag or not there. False: that cannot be told yet.
bool Movie::readFileAttributes(TagReader tags) {
    if (contentKind > kMovie && parentMovie && parentMovie->usesOrk2()) fileAttributes = kUseOrk2;
    TagReader head(tags.data, tags.position, std::min(tags.end, bytes->size()));
    const int code = head.readU16() >> 6;
    if (head.truncated) return ended_;
    if (code != kTagFileAttributes) return true;
    if (tags.readTagHeader(bytes->size()) == TagReader::kIncomplete) return false;
    fileAttributes = tags.tagBody().readU32();
    return true;
}

SecurityContext* Movie::ownRights() const {
    SecurityManager& security = *player->securityManager;
    const bool isImage = contentKind > kMovie;
    if (rights == Rights::kPlayers) return security.contextForOwnMovie();
    if (rights == Rights::kFromBytes)
        return security.contextForDynamicMovie(*securityContext, isImage, usesOrk2());
    if (rights == Rights::kImported) return security.contextForImportedMovie(*securityContext, url, isImage);
    const auto sandbox = fileAttributes & kUseNetwork ? security.kNetworkSandbox : security.kFileSandbox;
    return isImage ? security.contextForData(url, version)
                   : security.contextForMovie(url, version, usesOrk2(), sandbox);
}

// Until now it has its loader's rights. That may be a trusted movie which another one makes use of.
static bool mayStart(const Movie& movie, const SecurityContext& own) {
    const auto agrees = [&](const SecurityContext* other) { return !other || other->mayStart(own); };
    return agrees(movie.securityContext) && agrees(movie.player->securityContextOfRoot());
}

// Until now it has the rights of whoever has asked for it.
Movie* Movie::findHome(const SecurityContext& own) const {
    Movie* const around = importer ? importer.get() : movieAround();
    const SecurityContext* const host = around ? around->securityContext.get() : nullptr;
    if (!host || !securityContext || securityContext->exactRecord != host->exactRecord) return nullptr;
    if (own.exactRecord == host->exactRecord) return around->home ? around->home.get() : around;
    // A library takes time and room, and the first machine may show hundreds of copies of a guest. These have
    // the same rights in everything.
    if (!usesOrk2() || around->usesOrk2()) return nullptr;
    const auto copy = std::ranges::find_if(player->loadedMovies, [&](const Movie* other) {
        return other->securityContext == &own && !other->home && other->movieAround() == around;
    });
    return copy == player->loadedMovies.end() ? nullptr : *copy;
}

// The header, and the file attributes if they are there: everything that must be known before a tag runs.
// False: they have not arrived.
bool Movie::openMovie() {
    TagReader header = definitions_;
    header.end = std::min(header.end, bytes->size());
    Rect rect;
    header.readRect(&rect);
    uint16_t rate = header.readU16();
    uint16_t count = header.readU16();
    const bool isBrokenPicture = isPicture(contentKind) && (!rect.width() || !rect.height());
    if (header.truncated || isBrokenPicture) return false;
    if (!readFileAttributes(TagReader(header.data, header.position, definitions_.end))) return false;
    SecurityContext* const own = ownRights();
    const bool isRefused = own && !mayStart(*this, *own);
    if (!own || isRefused) {
        failed_ = true;
        if (isRefused) api_calls::movieRefused(*this);
        return false;
    }
    home = findHome(*own);
    securityContext = own;

    opened_ = true;
    player->loadedMovies.push_back(this);
    frameRect = rect;
    frameRate = rate ? rate / 256.0 : 12;
    framePeriod = 1000 / frameRate;
    definitions_.position = header.position;
    setFrames(bytes, header.position, definitions_.end, std::max<uint16_t>(count, 1));
    ork1_calls::movieOpened(*this);
    api_calls::movieOpened(*this);
    if (isRoot()) {
        player->stageView.windowMode = fileAttributes & kUseGpu       ? WindowMode::kGpu
                                       : fileAttributes & kDirectBlit ? WindowMode::kDirectBlit
                                                                      : WindowMode::kPlain;
        player->rootMovieOpened();
    }
    return true;
}

// Most of a movie's bytes, and none of them code.
static bool isContent(int code) {
    switch (code) {
        case kTagShape1:
        case kTagShape2:
        case kTagShape3:
        case kTagShape4:
        case kTagMorphShape1:
        case kTagMorphShape2:
        case kTagJpegBitmap:
        case kTagImageBitmap:
        case kTagImageBitmapAlpha:
        case kTagImageBitmapDeblock:
        case kTagLosslessBitmap1:
        case kTagLosslessBitmap2:
        case kTagFont1:
        case kTagFont2:
        case kTagFont3:
        case kTagSound:
        case kTagSoundStreamBlock:
        case kTagVideoFrame:
        case kTagBinaryData:
            return true;
        default:
            return false;
    }
}

Movie::Ahead Movie::lookAhead() const {
    Ahead ahead;
    if (!isImporting()) return ahead;
    TagReader tags = definitions_;
    int code;
    for (; (code = tags.readTagHeader(bytes->size())) > 0; tags.position = tags.tagEnd)
        ahead.frames += code == kTagShowFrame;
    ahead.breaksOff = code == TagReader::kDamaged;
    return ahead;
}

void Movie::readDefinitions() {
    while (!definitionsEnded_ && importedIds_.empty()) {
        const uint32_t start = definitions_.position;
        int code = definitions_.readTagHeader(bytes->size());
        if (code == TagReader::kIncomplete) return;
        if (code <= 0) {
            definitionsEnded_ = true;
            if (code == TagReader::kDamaged) return reportBreakOff(*this, start);
            // Fewer frames than the header says: the timeline must not wait for the others.
            frameCount = std::clamp(framesLoaded_, 1, frameCount);
            return;
        }
        TagReader body = definitions_.tagBody();
        definitions_.position = definitions_.tagEnd;
        if (isContent(code)) bytes->addContent(start, definitions_.tagEnd);
        if (code == kTagShowFrame) {
            ++framesLoaded_;
            arrivedCode.insert(arrivedCode.end(), codeOfFrame_.begin(), codeOfFrame_.end());
            codeOfFrame_.clear();
        } else if (code == kTagBytecode1 || code == kTagBytecode2 || code == kTagSymbolClasses) {
            if (usesOrk2()) codeOfFrame_.push_back({code, body});
        } else {
            readDefinition(*this, code, body);
        }
    }
}
