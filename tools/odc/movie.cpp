/*
 * Builds a movie from its text: Builder reads the source line by line, collects tags in the frames
 * of a timeline and joins them into the bytes of the file. readTimeline is the central loop; it
 * gathers script, passes other lines to directive, and runs again inside #clip and, by way of a
 * new Builder, #file. All Builders of a source share its Job, and with it the reading position and
 * the results. OD2 script becomes tags when its frame or block ends, while OD3 script is gathered
 * in scripts_ and compiled once, after the last line was read.
 */
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <map>
#include <utility>

#include "foundation/big_endian.h"
#include "media/sound/sound_format.h"
#include "odc/debug_lists.h"
#include "odc/drawing.h"
#include "odc/kob/movie_scripts.h"
#include "odc/letters.h"
#include "odc/lexer.h"
#include "odc/ork1.h"
#include "odc/placement.h"
#include "odc/shader.h"
#include "odc/source.h"
#include "odc/tags.h"

namespace odc {
namespace {

// Main sends a tag that mentions a $CHARACTER to the main timeline, even from inside a clip's
// block; rawTag applies this.
enum TagPlace { Any, Main };
struct TagKind {
    int code, kind;  // of the character that it defines; -1: none
    TagPlace place;
};
constexpr TagKind kTagKinds[] = {
#define TAG(code, name, kind, version, place) {code, kind, place},
#include "player/movie/tags.def"
};
// imageFlag and drawing compare kinds with this number, so it has to agree with the kinds in
// tags.def.
constexpr int kBitmap = 1;
// They define what has no place on the stage.
constexpr int kUnseenTags[] = {tag::Sound, tag::Font1, tag::BinaryData};

// Clip events in the order of their bits; the one without a name is written key=CODE.
constexpr std::string_view kEvents[] = {
    "load",    "enterFrame", "unload",     "mouseMove", "mouseDown", "mouseUp",        "keyDown",
    "keyUp",   "data",       "initialize", "press",     "release",   "releaseOutside", "rollOver",
    "rollOut", "dragOver",   "dragOut",    "",          "construct"};
// This is bit 17, the place of the nameless entry in kEvents; clipActions sets it for key=CODE.
constexpr uint32_t kKeyPress = 0x20000;

constexpr int kButtonRelease = 0x8;

// Where the depth stands in a tag that places something.
constexpr struct {
    int code;
    // An offset into the body of the tag. rawTag reads two bytes from there, the low one first.
    size_t depthAt;
} kPlacingTags[] = {{tag::Place1, 2}, {tag::Place2, 1}, {tag::Place3, 2}};

// Tags that hold the file of a picture, and how the files begin that players show.
constexpr int kPictureTags[] = {tag::ImageBitmap, tag::ImageBitmapAlpha, tag::ImageBitmapDeblock};
constexpr std::string_view kPictureSignatures[] = {"\xFF\xD8", "\x89PNG\r\n\x1A\n", "GIF87a", "GIF89a"};

// In a WAV file that holds an MP3, which plays like any other.
constexpr std::string_view kMp3InWave{"fmt \x1E\0\0\0\x55", 9};

constexpr int kFirstOd3Version = 9;
constexpr int kFirstVersionWithImages = 8;  // among what tags place
constexpr int kFirstVersionWithWinding = 10;
constexpr int kFirstVersionThatKeeps = 6;  // before, what is placed replaces what its depth holds
constexpr uint32_t kSecondMachine = 0x8;   // among the file attributes

// The state of one block of frames while it is read. There may be more frames than the current one
// and those before it, because #move writes ahead.
struct Timeline {
    // What the tool knows of the object at a depth.
    struct Slot {
        // The look at the end of the last motion, even while that motion still runs; the next
        // #move starts from it.
        Look look;
        size_t stillFrom = 0;  // the frame in which the last motion written ends
        int placed = 0;        // by this line; 0: by none
        // Lets #move and #remove work on a depth that a raw #tag has filled. It does not stop
        // #place, which looks at `placed` alone.
        bool isFilledByTag = false;
    };

    std::vector<Writer> frames{1};  // their tags; a motion writes into later frames than the current one
    size_t frame = 0;
    ScriptText script;  // of the current frame
    std::map<int, Slot> slots;
    int character = 0;  // 0: the main timeline

    // The reference is lost when `frames` grows, as it may in #frame and #move, so fetch it again
    // after either.
    Writer& tags() { return frames[frame]; }
};

// Makes the bytes of one movie and serves for one call of build. It leaves the shared source
// behind its own #end, where the Builder around it reads on.
class Builder {
  public:
    // What the movies of one source share.
    struct Job {
        Source source;
        // These are references, so the strings of the caller have to outlive the job.
        const std::string &folder, &name;
        DebugLists* debug = nullptr;  // null: nobody debugs the movie
        Movie results = {};
    };

    // `fileName` is empty for the first movie.
    Builder(Job* job, Language language, const std::string& fileName)
        : job_(*job),
          source_(job->source),
          results_(job->results),
          language_(language),
          version_(language == Language::kOd3 ? kFirstOd3Version : 8),
          scripts_(job->name, fileName),
          fileName_(fileName) {
        scripts_.debug = job->debug != nullptr;
    }

    // Reads up to the end of the source, or of the block that began in line `start`.
    Bytes build(int start) {
        // The order counts: the bytecode needs the script of all frames and goes into frames that
        // exist already, and finish then only joins what is there.
        readTimeline(&main_, start);
        if (language_ == Language::kOd3) addBytecode();
        return finish();
    }

    size_t frameCount() const { return main_.frames.size(); }

  private:
    // The kind comes from kTagKinds and decides where a name may be used: visible, drawing and
    // place test it.
    struct Character {
        int id, kind;
        size_t frame;  // of the main timeline, where it is defined
    };

    // --- blocks and lines

    void readTimeline(Timeline* timeline, int start) {
        // Directives work on timeline_, so the outer one is kept here and put back at the end; the
        // lines behind a clip's #end then go on in the frame that held the #clip.
        Timeline* const outer = std::exchange(timeline_, timeline);
        for (;;) {
            // Script is taken first, so that the next line is either the end of the block or a
            // directive.
            source_.takeScript(language_, &timeline->script);
            if (blockEnds(start)) break;
            directive(source_.lines[source_.next++]);
        }
        // No #frame follows the last frame, so it has to be closed here or its script would be
        // lost.
        endFrame();
        // Both the file header and the sprite tag store the count of frames in 16 bits.
        if (timeline->frames.size() > 65535) throw Error(start, "a timeline has at most 65535 frames");
        timeline_ = outer;
    }

    // Takes the closing line. A block that began in line 0 is the whole source.
    bool blockEnds(int start) {
        // A block left open is reported at the line where it began, since the end of the source
        // would not tell which one it is.
        if (source_.atEnd()) {
            if (start != 0) throw Error(start, "this block has no #end");
            return true;
        }
        if (!source_.nextIs("#end")) return false;
        source_.next++;
        if (start == 0) throw Error(source_.number(), "#end without a block");
        return true;
    }

    void directive(std::string_view line) {
        static constexpr std::pair<std::string_view, void (Builder::*)(Words*)> kDirectives[] = {
            {"movie", &Builder::movie},
            {"frame", &Builder::frame},
            {"clip", &Builder::clip},
            {"init", &Builder::init},
            {"place", &Builder::place},
            {"tag", &Builder::rawTag},
            {"steps", &Builder::steps},
            {"log", &Builder::log},
            {"box", &Builder::box},
            {"text", &Builder::text},
            {"shape", &Builder::shape},
            {"morph", &Builder::morph},
            {"button", &Builder::button},
            {"move", &Builder::move},
            {"remove", &Builder::remove},
            {"at", &Builder::at},
            {"file", &Builder::file},
            {"class", &Builder::linkClass},
            {"script", &Builder::startScript},
            {"shader", &Builder::shader},
            {"source", &Builder::sourceFile},
            {"trusted", &Builder::trusted},
            {"debug", &Builder::debug}};
        // number() belongs to the line taken last; code that complains about a line it has only
        // looked at adds 1.
        const int number = source_.number();
        Words words(version_ < 6 ? toWindowsLetters(line.substr(1), number) : line.substr(1), number);
        const std::string name = words.word("a directive");
        const auto found = std::find_if(std::begin(kDirectives), std::end(kDirectives),
                                        [&name](const auto& d) { return d.first == name; });
        // place takes #on and readDrawing takes #to, so these two arrive here only from a wrong
        // spot and get a message that names the right one.
        if (name == "on") words.fail("#on stands directly behind #place");
        if (name == "to") words.fail("#to stands in a #morph");
        if (found == std::end(kDirectives)) words.fail("no directive is called #" + name);
        (this->*found->second)(&words);
        words.end();
        // Set only after the directive has run: #movie tests it, and so may come first but not a
        // second time.
        started_ = true;
    }

    // The lines of a block that holds only script.
    ScriptText scriptLines(int start) {
        ScriptText script;
        source_.takeScript(language_, &script);
        // takeScript stopped at a line that is no script. Unless this is the closing #end, it does
        // not belong in such a block.
        if (!blockEnds(start)) throw Error(source_.number() + 1, "this block holds only script");
        return script;
    }

    // Serves #init, #button and #on, whose script is compiled into an action list on the spot. OD3
    // script goes through scripts_ instead, so in that language the block has to be empty.
    Bytes scriptBlock(int start) {
        const NodePtr script = parse(scriptLines(start));
        if (language_ == Language::kOd3 && !script->kids.empty())
            throw Error(start, "in OD3 this block holds no script");
        return compile(*script);
    }

    NodePtr parse(const ScriptText& script) {
        return script.parse(language_, version_ < 6, &results_.expected);
    }

    // An empty script gives no bytes and no entry for the debugger; endFrame and button leave out
    // their script part when they see that. DebugLists::add gets the address of the list, so it
    // has to run before the list is copied into a tag.
    Bytes compile(const Node& script) const {
        if (script.kids.empty()) return {};
        if (!job_.debug) return compileActions(script, version_);
        ListInformation information;
        Bytes list = compileActions(script, version_, &information);
        job_.debug->add(fileName_, std::move(information), &list);
        return list;
    }

    // --- the file

    void endFrame() {
        // The exchange leaves an empty script for the next frame. In OD2 the actions are written
        // here, behind the tags that the directives of the frame have added, even if the script
        // stood above them.
        NodePtr script = parse(std::exchange(timeline_->script, {}));
        if (language_ == Language::kOd3)
            return scripts_.addFrame(timeline_->character, timeline_->frame, std::move(script));
        const Bytes actions = compile(*script);
        if (!actions.empty()) timeline_->tags().tag(tag::DoAction, actions);
    }

    // Six digits that are others for each text and for other files in it.
    std::string mark() const {
        uint32_t hash = 2166136261;  // FNV-1a
        const auto add = [&hash](std::string_view bytes) {
            // The cast keeps a byte above 127 from being widened with its sign, which would change
            // the upper bits of the hash as well.
            for (const char byte : bytes) hash = (hash ^ uint8_t(byte)) * 16777619;
        };
        for (const std::string& line : source_.lines) add(line);
        // The content of the inputs counts, so a change in an included file changes the mark
        // though the source stays the same. This is why it is called only after everything was
        // read.
        for (const std::string& name : results_.inputs) add(readFile(job_.folder, name).value_or(""));
        char digits[7];
        // Dropping 8 of the 32 bits leaves 24, which are exactly six hexadecimal digits; the
        // seventh char holds the closing zero.
        std::snprintf(digits, sizeof digits, "%06x", hash >> 8);
        return digits;
    }

    // The code stands first; a character is linked to its class in the frame that defines it.
    void addBytecode() {
        Writer attributes, code, first;
        attributes.u32(attributes_ | kSecondMachine);
        first.tag(tag::FileAttributes, attributes.bytes);
        code.u32(0);  // flags: it runs at once
        code.text("");
        code.append(scripts_.compile(mark()));
        first.tag(tag::Bytecode2, code.bytes);
        // The first frame already holds tags from the source. They are appended to the new ones
        // and the whole takes their place, giving attributes, code, then the frame's own tags.
        first.append(main_.frames[0].bytes);
        main_.frames[0] = std::move(first);
        for (const auto& [id, className] : scripts_.links()) {
            Writer link;
            link.u16(1);
            link.u16(uint32_t(id));
            link.text(className);
            // characters_ is sorted by name, so an id has to be searched for. Id 0 is the main
            // timeline and has no entry, so the result is used only for other ids, which have to
            // belong to a named character.
            const auto found =
                std::ranges::find(characters_, id, [](const auto& entry) { return entry.second.id; });
            // The link is appended to the frame and so stands behind the definition of the
            // character.
            main_.frames[id == 0 ? 0 : found->second.frame].tag(tag::SymbolClasses, link.bytes);
        }
    }

    // Each frame ends with its own ShowFrame tag, an empty one too, so the number of these equals
    // the count written in front. Serves the main timeline and clips alike.
    static Bytes joinFrames(const Timeline& timeline) {
        Writer tags;
        for (const Writer& frame : timeline.frames) {
            tags.append(frame.bytes);
            tags.tag(tag::ShowFrame, {});
        }
        tags.tag(tag::End, {});
        return std::move(tags.bytes);
    }

    // Everything behind the length is built first, because the length stands before it.
    Bytes finish() const {
        Writer header;
        // Sizes in the file are twentieths of a pixel: the default width of 550 becomes 11000.
        header.rect(0, width_ * 20, 0, height_ * 20);
        header.fixed8(frameRate_);
        header.u16(uint32_t(main_.frames.size()));
        header.append(joinFrames(main_));
        Writer file;
        for (char c : {'V', 'M', 'Z'}) file.u8(uint8_t(c));
        file.u8(uint32_t(version_));
        // The length covers the whole file, so 8 is added for three letters, one byte of version
        // and the four bytes of the length itself.
        file.u32(uint32_t(header.bytes.size()) + 8);
        file.append(header.bytes);
        return std::move(file.bytes);
    }

    // --- characters. Their tags stand on the main timeline, also when a clip's block describes them.

    Writer* definitions() { return &main_.tags(); }

    // emplace does not replace an entry, so a repeated name fails before an id is used up. The
    // frame noted is the current one of the main timeline, which is also where definitions() puts
    // the tag.
    int define(const std::string& name, int kind, const Words& line) {
        if (!characters_.emplace(name, Character{nextId_, kind, main_.frame}).second)
            line.fail("there is already a character " + name);
        return nextId_++;
    }

    // The reference stays valid while more characters are defined, because a std::map does not
    // move its entries.
    const Character& character(const std::string& name, const Words& line) const {
        const auto found = characters_.find(name);
        if (found == characters_.end()) line.fail("there is no character " + name);
        return found->second;
    }

    const Character& visible(const std::string& name, const Words& line) const {
        const Character& found = character(name, line);
        for (int code : kUnseenTags)
            if (found.kind == kindOf(code)) line.fail(name + " is nothing that can be seen");
        return found;
    }

    // A symbol of a library may be a picture, too; for any other the flag says nothing.
    int imageFlag(const Character& placed) const {
        const bool isImported =
            placed.kind == kindOf(tag::ImportAssets1) && version_ >= kFirstVersionWithImages;
        return placed.kind == kBitmap || isImported ? kImage : 0;
    }

    // The function given to Drawing holds `this`, so a Drawing that may still look up names must
    // not outlive the Builder.
    Drawing drawing() const {
        return Drawing([this](const std::string& name, const Words& line) {
            const Character& found = character(name, line);
            if (found.kind != kBitmap && found.kind != kindOf(tag::ImportAssets1))
                line.fail(name + " is no bitmap");
            return found.id;
        });
    }

    // --- directives

    // #movie VERSION [WIDTHxHEIGHT] [RATE] [od2|od3] [attributes=BITS]
    void movie(Words* line) {
        std::vector<Expectation> none;
        // Script text counts only if it gives more than one token, so lines without tokens may
        // stand before #movie.
        const bool hasScript = readTokens(timeline_->script.text, language_, 1, false, &none).size() > 1;
        if (started_ || hasScript) line->fail("#movie stands before everything else");
        version_ = line->whole("a version", 0, 255);
        // Flags and options are taken before the optional words below, which would otherwise read
        // od2 or od3 as the size or the rate.
        if (line->flag("od2")) {
            language_ = Language::kOd2;
        } else if (line->flag("od3")) {
            // Naming od3 skips the check below, which is for a source that is OD3 by default and
            // has a lower version.
            language_ = Language::kOd3;
        } else if (language_ == Language::kOd3 && version_ < kFirstOd3Version) {
            line->fail("OD3 needs version 9; for a movie in OD2 write od2 behind the version");
        }
        if (language_ == Language::kOd3)
            attributes_ = uint32_t(line->wholeOption("attributes", 0, 255).value_or(0));
        auto word = line->optionalWord();
        // Only a size has an x in it. "550x400 24" sets size and rate, while "24" alone is the
        // rate and leaves the size at its default.
        if (word && word->find('x') != std::string::npos) {
            const auto sides = split(*word, 'x');
            width_ = line->toWhole(sides[0], "a width", 0, 100000);
            height_ = line->toWhole(sides[1], "a height", 0, 100000);
            word = line->optionalWord();
        }
        if (word) frameRate_ = line->toNumber(*word, "a frame rate");
        if (frameRate_ < 0 || frameRate_ >= 256) line->fail("a frame rate lies below 256");
    }

    // #frame [+COUNT] [LABEL]
    void frame(Words* line) {
        // +COUNT goes that many frames ahead. From the third frame, +2 makes the fifth one current
        // and leaves the fourth without script; +0 stays in the frame and only adds the label.
        auto label = line->optionalWord();
        int count = 1;
        if (label && label->starts_with('+')) {
            count = line->toWhole(label->substr(1), "a count of frames", 0, 65535);
            label = line->optionalWord();
        }
        // This has to come before the step, because endFrame files the script under the current
        // frame number.
        if (count) endFrame();
        timeline_->frame += size_t(count);
        // A motion may have made later frames already. They are only ever added to, since cutting
        // them off would lose its tags.
        if (timeline_->frame >= timeline_->frames.size()) timeline_->frames.resize(timeline_->frame + 1);

        if (!label) return;
        Writer body;
        body.text(unquoted(*label));
        timeline_->tags().tag(tag::FrameLabel, body.bytes);
    }

    // #clip NAME ... #end
    void clip(Words* line) {
        const std::string name = line->name("a name");
        // The id is needed before the block is read, since the script of its frames is filed under
        // it.
        const int id = define(name, kindOf(tag::Sprite), *line);
        Timeline timeline;
        timeline.character = id;
        scripts_.nameClip(id, name);
        readTimeline(&timeline, line->line());
        Writer body;
        body.u16(uint32_t(id));
        body.u16(uint32_t(timeline.frames.size()));
        body.append(joinFrames(timeline));
        // Written after the block, so that the characters described inside have their tags in
        // front of the clip that uses them.
        definitions()->tag(tag::Sprite, body.bytes);
        Writer linkage;
        linkage.u16(1);
        linkage.u16(uint32_t(id));
        linkage.text(name);
        // The clip is exported under its own name, in the same frame as its definition.
        definitions()->tag(tag::ExportAssets, linkage.bytes);
    }

    // #init NAME ... #end
    void init(Words* line) {
        // The address tells whether a clip's block is being read: timeline_ points to main_ only
        // outside of one.
        if (timeline_ != &main_) line->fail("#init stands outside of clips");
        Writer body;
        body.u16(uint32_t(character(line->name("a clip"), *line).id));
        body.append(scriptBlock(line->line()));
        definitions()->tag(tag::DoInitAction, body.bytes);
    }

    // #tag CODE, then hexadecimal bytes, "text", $CHARACTER for its id, or @FILE for its content. A defining
    // tag may name a new character, also in a clip's block.
    void rawTag(Words* line) {
        const int code = line->whole("a tag code", 0, 1023), kind = kindOf(code);
        bool picture = std::ranges::count(kPictureTags, code) != 0;  // the first file must be one
        Writer* tags = &timeline_->tags();
        Writer body;
        while (line->hasWord()) {
            const std::string word = line->word("bytes"), rest = word.substr(1);
            uint8_t byte = 0;
            if (word[0] == '"') {
                // `rest` has lost the opening quote; the closing one is cut off here.
                for (char c : rest.substr(0, rest.size() - 1)) body.u8(uint8_t(c));
            } else if (word[0] == '@') {
                const std::string name = unquoted(rest);
                const Bytes content = fileBytes(name, *line);
                // The exchange clears the flag, so only the first file of the tag has to be a
                // picture. Further ones may hold other data.
                if (std::exchange(picture, false) && !isPicture(content))
                    line->fail(name + " is no JPEG, PNG or GIF picture");
                // The sound's id fills bytes 0 and 1, so its format is byte 2. It can be tested
                // only when the source wrote it before the @FILE.
                if (code == tag::Sound && body.bytes.size() > 2 &&
                    SoundFormat{body.bytes[2]}.codec() == SoundFormat::kMp3 && isWave(content))
                    line->fail(name + " is a WAV file: convert it to MP3");
                body.append(content);
            } else if (word[0] == '$') {
                const std::string name = unquoted(rest);
                // An unknown name becomes a new character only if the tag defines a kind. For a
                // tag with kind -1 it ends in the error of character().
                const bool isNew = kind >= 0 && !characters_.contains(name);
                if (findTag(code).place == Main) tags = definitions();
                body.u16(uint32_t(isNew ? define(name, kind, *line) : character(name, *line).id));
            } else if (word.size() == 2 &&
                       std::from_chars(word.data(), word.data() + 2, byte, 16).ptr == word.data() + 2) {
                // from_chars has to stop behind the second digit: "4F" gives 79, while "4G" stops
                // behind the 4 and is refused below.
                body.u8(byte);
            } else {
                line->fail("expected two hexadecimal digits in place of '" + word + "'");
            }
        }
        if (code == tag::DebugId && job_.debug) job_.debug->identities[fileName_] = body.bytes;
        tags->tag(code, body.bytes);
        // Notes the depth that a raw tag fills. With the offset 1, the body 06 05 00 marks depth
        // 5; a body too short to hold a depth marks none.
        for (const auto& [placing, at] : kPlacingTags)
            if (code == placing && body.bytes.size() >= at + 2)
                timeline_->slots[body.bytes[at] | body.bytes[at + 1] << 8].isFilledByTag = true;
    }

    // A code outside the table counts as a tag that defines nothing and may stand anywhere, so
    // #tag can write it all the same.
    static TagKind findTag(int code) {
        const auto found = std::ranges::find(kTagKinds, code, &TagKind::code);
        return found != std::end(kTagKinds) ? *found : TagKind{code, -1, Any};
    }
    static int kindOf(int code) { return findTag(code).kind; }

    static bool isPicture(const Bytes& file) {
        return std::ranges::any_of(kPictureSignatures, [&](auto s) { return asText(file).starts_with(s); });
    }

    // True for a WAV file whose content is not MP3. The word has to stand at offset 8, behind the
    // four letters and the size that open such a file.
    static bool isWave(const Bytes& file) {
        return asText(file).find("WAVE") == 8 && asText(file).find(kMp3InWave) == std::string_view::npos;
    }

    // The name is noted among the inputs, from which the mark is computed and the caller learns
    // what the movie was made of.
    Bytes fileBytes(const std::string& name, const Words& line) {
        results_.inputs.push_back(name);
        const auto content = readFile(job_.folder, name);
        if (!content) line.fail("cannot read " + name);
        return Bytes(content->begin(), content->end());
    }

    // #box NAME WIDTH HEIGHT COLOUR
    void box(Words* line) {
        const std::string name = line->name("a name"), width = line->word("a width"),
                          height = line->word("a height");
        Drawing shape = drawing();
        // The box is written as text in the language of #shape. With 100 and 20 the outline reads
        // "M 0 0 L 100 0 100 20 0 20 Z"; the fill comes before it.
        shape.read(Words("fill " + line->word("a colour"), line->line()));
        shape.read(
            Words("M 0 0 L " + width + " 0 " + width + " " + height + " 0 " + height + " Z", line->line()));
        writeShape(shape, define(name, kindOf(tag::Shape1), *line), false, line, definitions());
    }

    // #shader NAME ... #end: a function that returns the bytecode
    void shader(Words* line) {
        if (language_ != Language::kOd3) line->fail("only OD3 scripts have shaders");
        const std::string name = line->name("a name");
        std::string text;
        while (!blockEnds(line->line())) text += source_.lines[source_.next++] + '\n';
        // The shader becomes script: a function that holds the bytes as a list of numbers and
        // copies them into a ByteArray.
        std::string function = "function " + name +
                               "():ByteArray { var code:ByteArray = new ByteArray();"
                               " for each (var byte:int in [";
        // The first line of the shader is the one behind #shader, hence the 1 added for error
        // messages.
        for (uint8_t byte : assembleShader(text, line->line() + 1)) function += std::to_string(byte) + ",";
        // The comma behind the last number turns into the bracket: "[1,2," becomes "[1,2]".
        function.back() = ']';
        // The function joins the script of the current frame under the line number of #shader, and
        // is parsed with it in endFrame.
        timeline_->script.add(line->line(), function + ") code.writeByte(byte); return code; }");
    }

    enum class Outlines { kShape, kMorphStart, kMorphEnd };

    // Reads the lines of a drawing up to #end, or of a morph's start up to #to.
    Drawing readDrawing(Words* line, Outlines what) {
        // The two ends are taken differently: blockEnds steps over the #end itself, while #to is
        // only looked at here and skipped behind the loop.
        const bool untilTo = what == Outlines::kMorphStart;
        Drawing result = drawing();
        if (what == Outlines::kMorphEnd) result.needsNoStyles();
        while (untilTo ? !source_.nextIs("#to") : !blockEnds(line->line())) {
            // An #end gets this far only in the first half of a morph; in the other drawings
            // blockEnds has taken it already.
            if (source_.atEnd() || source_.nextIs("#end")) line->fail("this morph has no #to");
            if (source_.nextIsDirective()) line->fail("this drawing has no #end");
            const std::string_view text = source_.lines[source_.next++];
            Words words(text, source_.number());
            // Skips empty lines and those that start with //. In "  // x" both searches give 2; a
            // // further along the line does not make it a comment here.
            if (words.hasWord() && text.find("//") != text.find_first_not_of(" \t"))
                result.read(std::move(words));
        }
        if (untilTo) source_.next++;
        result.finish(Words("", source_.number()));
        return result;
    }

    // #shape NAME [winding] [tag=CODE] ... #end
    void shape(Words* line) {
        const int id = define(line->name("a name"), kindOf(tag::Shape1), *line);
        const bool winding = line->flag("winding");
        if (winding && version_ < kFirstVersionWithWinding) line->fail("winding needs #movie 10");
        writeShape(readDrawing(line, Outlines::kShape), id, winding, line, definitions());
    }

    // #morph NAME [tag=CODE] ... #to ... #end
    void morph(Words* line) {
        const int id = define(line->name("a name"), kindOf(tag::MorphShape1), *line);
        // The halves are read in two statements, since both take lines from the same source and
        // the order in which arguments of one call are evaluated is not fixed.
        const Drawing from = readDrawing(line, Outlines::kMorphStart);
        writeMorph(from, readDrawing(line, Outlines::kMorphEnd), id, line, definitions());
    }

    // #button NAME UP OVER DOWN HIT ... #end
    void button(Words* line) {
        const int id = define(line->name("a name"), kindOf(tag::Button2), *line);
        Writer records;
        // The four states are the bits 1, 2, 4 and 8, each at its own depth from 1 to 4. A "-"
        // writes no record, so "a a b -" gives the states 1, 2 and 4 at the depths 1, 2 and 3.
        for (int state = 0; state < 4; state++) {
            const std::string name = line->name("a character or -");
            if (name == "-") continue;
            records.u8(1u << state);
            records.u16(uint32_t(visible(name, *line).id));
            records.u16(uint32_t(state) + 1);  // depth
            writeMatrix({}, &records);
            records.u8(0);  // colour transform: none
        }
        records.u8(0);
        const Bytes actions = scriptBlock(line->line());
        Writer body;
        body.u16(uint32_t(id));
        body.u8(0);
        // The distance to the actions, counted from this field, which takes 2 bytes itself: 20
        // bytes of records give 22. Without a script it is 0.
        body.u16(actions.empty() ? 0 : uint32_t(records.bytes.size()) + 2);
        body.append(records.bytes);
        if (!actions.empty()) {
            body.u16(0);
            body.u16(kButtonRelease);
            body.append(actions);
        }
        definitions()->tag(tag::Button2, body.bytes);
    }

    // #text INSTANCE DEPTH X Y WIDTH HEIGHT [VARIABLE]
    void text(Words* line) {
        const std::string instance = line->name("an instance name or -");
        // Reads the depth, which stands before the numbers in the line, so it has to be called
        // before them.
        PlaceRecord place = placeAt(line, instance);
        place.look.x = line->number("x");
        place.look.y = line->number("y");
        // From pixels to twentieths; a rest below one twentieth is dropped.
        const int width = int(line->number("a width") * 20), height = int(line->number("a height") * 20);
        Writer body;
        // Takes an id without an entry in characters_, so no other directive can name this text.
        // It is placed at once by put.
        body.u16(uint32_t(place.character = nextId_++));
        body.rect(0, width, 0, height);
        body.u16(0);  // no flags: the user can type, everything else has its default
        body.text(unquoted(line->optionalWord().value_or("")));
        definitions()->tag(tag::EditText, body.bytes);
        put(place);
    }

    // --- placing

    Timeline::Slot& stillSlot(int depth, const Words& line) {
        // The [] creates an empty slot for a depth not seen before, so the presence of a slot
        // proves nothing; test `placed` and isFilledByTag.
        Timeline::Slot& slot = timeline_->slots[depth];
        // stillFrom counts from 0 and the message from 1. A motion over 10 frames that starts in
        // frame 5 of the message blocks the depth up to frame 14; in that last frame it is free
        // again.
        if (slot.stillFrom > timeline_->frame)
            line.fail("depth " + std::to_string(depth) + " is still moving, up to frame " +
                      std::to_string(slot.stillFrom + 1));
        return slot;
    }

    Timeline::Slot& filledSlot(int depth, const Words& line) {
        Timeline::Slot& slot = stillSlot(depth, line);
        if (slot.placed == 0 && !slot.isFilledByTag)
            line.fail("nothing stands at depth " + std::to_string(depth));
        return slot;
    }

    int readDepth(Words* line) { return line->whole("a depth", 0, 65535); }

    // Claims the depth as well as reading it: from here on the slot holds this line number, and
    // put has to follow to write the tag and store the look.
    PlaceRecord placeAt(Words* line, const std::string& instance) {
        PlaceRecord place;
        place.flags = kCharacter | kMatrix;
        place.depth = readDepth(line);
        Timeline::Slot& slot = stillSlot(place.depth, *line);
        // From version 6 on a depth has to be removed before it is filled again. Before that,
        // placing there simply replaces the object.
        if (slot.placed != 0 && version_ >= kFirstVersionThatKeeps)
            line->fail("depth " + std::to_string(place.depth) + " holds what line " +
                       std::to_string(slot.placed) + " has placed there; #remove it first");
        slot.placed = line->line();
        if (instance != "-") {
            place.name = instance;
            place.flags |= kName;
        }
        return place;
    }

    // The look is kept because a later #move writes only what differs from it.
    void put(const PlaceRecord& place) {
        place.write(&timeline_->tags());
        timeline_->slots[place.depth].look = place.look;
        if (place.flags & kName) scripts_.addInstance(timeline_->character, place.name);
    }

    // #place NAME INSTANCE DEPTH [X Y] [OPTIONS], then any number of #on blocks
    void place(Words* line) {
        const Character& what = visible(line->name("a character"), *line);
        const std::string instance = line->name("an instance name or -");
        PlaceRecord place = placeAt(line, instance);
        place.character = what.id;
        if (const auto x = line->optionalWord()) {
            place.look.x = line->toNumber(*x, "x");
            place.look.y = line->number("y");
        }
        place.look.read(line);
        place.readOptions(line);
        // Only the parts of the look that differ from the default are flagged, so a plain #place
        // stays short.
        place.flags |= changes({}, place.look) | imageFlag(what);
        if (source_.nextIs("#on")) {
            // An imported symbol is let through, as its kind says nothing about whether it is a
            // clip.
            if (what.kind != kindOf(tag::Sprite) && what.kind != kindOf(tag::ImportAssets1))
                throw Error(source_.number() + 1, what.kind == kindOf(tag::Button2)
                                                      ? "a button's script stands in its #button block"
                                                      : "only clips have events: put this into a #clip");
            place.flags |= kActions;
            place.actions = clipActions();
        }
        put(place);
    }

    // #on EVENT... [key=CODE] ... #end
    Bytes clipActions() {
        // The union of all events stands before the records in the result, so the records are
        // collected apart and joined to it at the end.
        uint32_t allEvents = 0;
        Writer records;
        // Event flags take 16 bits before version 6 and 32 from then on; this covers the union,
        // each record and the closing zero alike.
        const auto flags = [this](uint32_t v, Writer* out) { version_ < 6 ? out->u16(v) : out->u32(v); };
        while (source_.nextIs("#on")) {
            const std::string& text = source_.lines[source_.next++];
            Words line(std::string_view(text).substr(3), source_.number());
            uint32_t events = 0;
            const auto key = line.wholeOption("key", 1, 255);
            if (key) events = kKeyPress;
            // At least one event has to be named unless key= is given, which is an event by
            // itself. More may follow in either case.
            while (events == 0 || line.hasWord()) {
                const std::string name = line.word("an event");
                const auto event = std::find(std::begin(kEvents), std::end(kEvents), name);
                if (event == std::end(kEvents)) line.fail("no clip event is called '" + name + "'");
                // The position in kEvents is the bit: "release" is entry 11 and gives 0x800.
                events |= 1u << (event - std::begin(kEvents));
            }
            Writer actions;
            // The key code stands before the actions and is counted in the length that follows the
            // flags.
            if (key) actions.u8(uint32_t(*key));
            actions.append(scriptBlock(line.line()));
            flags(events, &records);
            records.u32(uint32_t(actions.bytes.size()));
            records.append(actions.bytes);
            allEvents |= events;
        }
        Writer all;
        all.u16(0);
        flags(allEvents, &all);
        all.append(records.bytes);
        // Empty flags end the list of records.
        flags(0, &all);
        return std::move(all.bytes);
    }

    // #move DEPTH [OPTIONS] [character=NAME] [over=FRAMES] [ease=HOW]
    void move(Words* line) {
        PlaceRecord record;
        record.flags = kMove;
        record.depth = readDepth(line);
        Timeline::Slot& slot = filledSlot(record.depth, *line);
        if (const auto name = line->option("character")) {
            const auto& what = visible(unquoted(*name), *line);
            record.character = what.id;
            record.flags |= kCharacter | imageFlag(what);
        }
        record.readOptions(line);
        // One step is the default, which changes the look at once, in the current frame.
        const int count = line->wholeOption("over", 1, 65535).value_or(1);
        const std::string how = line->option("ease").value_or("none");
        // A copy, and taken first: the next line changes slot.look, from which the motion starts.
        const Look from = slot.look;
        slot.look.read(line);
        // The current frame is the first of the motion. With over=1 the depth is free at once, so
        // a second #move may follow in the same frame.
        slot.stillFrom = timeline_->frame + size_t(count) - 1;
        if (slot.stillFrom >= timeline_->frames.size()) timeline_->frames.resize(slot.stillFrom + 1);
        record.look = from;
        // With over=4 in frame 10 the shares 1/4, 2/4, 3/4 and 1 go into the frames 10 to 13, so
        // the last step reaches the new look, as far as the easing ends at 1.
        for (int i = 1; i <= count; i++) {
            const Look look = blend(from, slot.look, ease(how, double(i) / count, *line));
            // Each step is compared with the one before it, not with the start, because the player
            // already holds what the earlier tags have set.
            record.flags |= changes(record.look, look);
            record.look = look;
            // A step that changes nothing writes no tag; its frame is there nevertheless.
            if (record.flags != kMove) record.write(&timeline_->frames[timeline_->frame + size_t(i) - 1]);
            // The character and the options belong to the first step alone. Without this reset
            // each frame would repeat them.
            record.flags = kMove;
        }
    }

    // #remove DEPTH
    void remove(Words* line) {
        const int depth = readDepth(line);
        // Called for its checks: it fails for a depth that is empty or still moving.
        filledSlot(depth, *line);
        // Forgetting the slot is what allows the next #place at this depth.
        timeline_->slots.erase(depth);
        Writer body;
        body.u16(uint32_t(depth));
        timeline_->tags().tag(tag::Remove2, body.bytes);
    }

    // --- OD3

    void requireOd3(const Words& line) const {
        if (language_ != Language::kOd3) line.fail("this directive is for movies in OD3");
    }

    // #class NAME CLASS
    void linkClass(Words* line) {
        requireOd3(*line);
        const std::string name = line->name("a character or .");
        // The dot stands for the main timeline, whose id is 0; ids of characters begin at 1.
        scripts_.link(name == "." ? 0 : character(name, *line).id, line->word("a class"), line->line());
    }

    // #script ... #end
    void startScript(Words* line) {
        requireOd3(*line);
        scripts_.addStart(parse(scriptLines(line->line())));
    }

    // #source FILE
    void sourceFile(Words* line) {
        requireOd3(*line);
        scripts_.addFile(kob::SourceFile::read(job_.folder, line, &results_.inputs));
    }

    // #debug
    void debug(Words* line) {
        requireOd3(*line);
        scripts_.debug = true;
    }

    // --- how to run the movie

    // #steps COUNT
    void steps(Words* line) { results_.steps = line->whole("a count of steps", 1, 1000000); }

    // #log
    void log(Words*) { results_.log = true; }

    // #trusted
    void trusted(Words*) { results_.trusted = true; }

    // #at STEP mouse X Y [down|up], #at STEP key CODE
    void at(Words* line) {
        // Starts out as a key press; the mouse branch sets another kind. Steps count from 1.
        Input input = {line->whole("a step", 1, 1000000), Input::Key, 0, 0, 0};
        const std::string kind = line->word("mouse or key");
        if (kind == "key") {
            input.key = line->whole("a key code", 0, 0xFFFF);
        } else if (kind == "mouse") {
            input.x = line->number("x");
            input.y = line->number("y");
            const std::string press = line->optionalWord().value_or("");
            if (press != "" && press != "down" && press != "up") line->fail("expected down or up");
            input.kind = press == "down" ? Input::MouseDown
                         : press == "up" ? Input::MouseUp
                                         : Input::MouseMove;
        } else {
            line->fail("expected mouse or key");
        }
        results_.input.push_back(input);
    }

    // #file NAME ... #end
    void file(Words* line) {
        const std::string name = line->name("a file name");
        // The new Builder reads on in the shared source up to this block's #end. It inherits the
        // language but has its own version, size, characters and ids, so names from outside are
        // unknown in it.
        Bytes bytes = Builder(&job_, language_, name).build(line->line());
        // The file is added after its block was read, so one described inside it comes earlier in
        // the list.
        results_.files.push_back({name, std::move(bytes)});
    }

    Job& job_;
    Source& source_;
    Movie& results_;

    Language language_;
    int version_, width_ = 550, height_ = 400;
    double frameRate_ = 12;
    bool started_ = false;
    Timeline main_;
    // Points into this object, so a Builder must not be copied or moved.
    Timeline* timeline_ = &main_;
    std::map<std::string, Character> characters_;
    // Begins at 1, because 0 means the main timeline in scripts_ and in links.
    int nextId_ = 1;
    uint32_t attributes_ = 0;
    kob::MovieScripts scripts_;
    const std::string fileName_;
};

}  // namespace

static Movie build(std::string_view text, const std::string& folder, Language language,
                   const std::string& name, DebugLists* debug) {
    Builder::Job job{Source(text), folder, name, debug};
    Movie& movie = job.results;
    Builder builder(&job, language, "");
    movie.bytes = builder.build(0);
    // Without #steps the movie runs for one step more than it has frames: three frames give four.
    if (movie.steps == 0) movie.steps = int(builder.frameCount()) + 1;
    std::stable_sort(movie.expected.begin(), movie.expected.end(),
                     [](const Expectation& a, const Expectation& b) { return a.line < b.line; });
    // Stable, so that inputs of one step keep their order: a down written before an up still comes
    // first.
    std::stable_sort(movie.input.begin(), movie.input.end(),
                     [](const Input& a, const Input& b) { return a.step < b.step; });
    return movie;
}

Movie buildMovie(std::string_view text, const std::string& folder, Language language,
                 const std::string& name) {
    return build(text, folder, language, name, nullptr);
}

Movie buildDebugMovie(std::string_view text, Bytes* debugFile, const std::string& folder, Language language,
                      const std::string& name) {
    // The source is built twice, the second time with marks set. DebugLists::write gets the bytes
    // of both, and only the first movie is returned.
    DebugLists lists, marked;
    marked.marks = true;
    Movie movie = build(text, folder, language, name, &lists);
    const Movie twin = build(text, folder, language, name, &marked);
    *debugFile = lists.write("", movie.bytes, twin.bytes, name, text);
    // The count is fixed before the loop, because the loop appends to the same list; the files it
    // adds have no partner in the twin.
    for (size_t i = 0, count = movie.files.size(); i < count; i++) {
        // This reference may be lost once push_back has run, so it is used only up to there.
        const File& file = movie.files[i];
        Bytes information = lists.write(file.name, file.bytes, twin.files[i].bytes, name, text);
        if (!information.empty())
            movie.files.push_back(
                {file.name.substr(0, file.name.rfind('.')) + ".zmx", std::move(information)});
    }
    return movie;
}

}  // namespace odc
