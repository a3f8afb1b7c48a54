/*
 * Checks the first machine's AMF0 reader and writer against bytes spelled out in hex. Script plays
 * a small movie whose make() supplies the value to write and whose look(v) turns a value that was
 * read into text. The tables run one movie per case, so a class registered anew in one case cannot
 * disturb the next. The later tests cover record headers, very deep nesting and the members of
 * stored objects, which carry an extra byte each.
 */
#include <gtest/gtest.h>

#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/media/sound/stage.h"
#include "vm1/ork1_machine.h"

namespace {

// A movie with the functions `make()` and `look(v)`, and the registered class "pt".
class Script : public Stage {
  public:
    // Point copies x to seen when it runs, so seen is 1 only if x was already there: this shows
    // whether the reader fills in members before it calls the constructor. An empty look returns
    // the value itself as text.
    explicit Script(const std::string& make, const std::string& look = "", int version = 8)
        : Stage("#movie " + std::to_string(version) + R"(
            function Point() { this.seen = this.x; }
            Object.registerClass("pt", Point);
            function make() { )" +
                make + " }\nfunction look(v) { return '' + (" + (look.empty() ? "v" : look) + "); }\n") {
        play(200);
        // The rights need the root movie, which exists only after the base class has been built,
        // hence the optional. They are held as long as the Script, around each later call of
        // make() and look().
        rights_.emplace(*player, player->rootMovie->securityContext);
    }

    Ork1Machine& machine() { return *player->ork1; }
    Ork1Atom make() { return machine().callMethod(player->rootMovie->scriptObject, "make"); }
    std::string look(Ork1Atom value) {
        return machine()
            .toString(machine().callMethod(player->rootMovie->scriptObject, "look", &value, 1))
            ->utf8();
    }

    std::string written(Ork1AmfWriter::Arrays arrays = Ork1AmfWriter::Arrays::kNamed) {
        Ork1AmfWriter writer(machine(), arrays);
        writer.writeValue(make());
        return std::string(asText(writer.stream.bytes));
    }
    std::string read(const std::string& bytes) {
        return look(Ork1AmfReader(machine(), asBytes(bytes)).readValue());
    }

  private:
    std::optional<ExactRights> rights_;
};

// kOne is the number 1, a marker and a big-endian double, without a name. kEnd is the empty name
// and the marker that close an object.
const std::string kOne = " 00 3FF0000000000000 ", kEnd = " 0000 09 ";

TEST(AmfStream, failsForGoodAndCountsRecords) {
    // A short header keeps the code above the low six bits: 0x00C5 is 3 * 64 + 5. A low part of
    // 63, as in 0x00BF, means that a 32-bit length follows. The string claims five bytes where two
    // are left, so the position ends at 10 + 5 = 15, past the twelve bytes there are, and later
    // reads fail too.
    const std::string bytes = fromHex("00C5 00BF00010000 0005 6162");
    AmfDataReader in(asBytes(bytes));
    EXPECT_EQ(in.readRecordHeader()->code, 3);
    EXPECT_EQ(in.readRecordHeader()->length, 65536u);
    EXPECT_EQ(in.readString(), "");
    EXPECT_TRUE(in.failed() && in.position() == 15 && !in.readU8() && !in.readRecordHeader());

    AmfDataWriter out;
    for (const auto form : {AmfDataWriter::RecordForm::kShort, AmfDataWriter::RecordForm::kLong}) {
        out.beginRecord(2, form);
        out.writeString("abc");
        out.endRecord();
    }
    // Seven bits go in each byte, but a fourth byte holds eight: 0x1FFFFF still fits in three
    // bytes, 0x200000 needs four.
    for (const uint32_t value : {0x7F, 0x4000, 0x1FFFFF, 0x200000, 0x1FFFFFFF}) out.writeU29(value);
    EXPECT_EQ(asText(out.bytes),
              fromHex("0085 0003616263 00BF00000005 0003616263 7F 818000 FFFF7F 80C08000 FFFFFFFF"));
}

TEST(Ork1Amf, writesEachKindOfValue) {
    // Dates are written with their zone, so it is fixed here: one hour east of UTC comes out as
    // FFC4, which is -60 minutes.
    setenv("TZ", "CET-1", 1);
    tzset();
    // An array is written as strict only on request and if it has no named members or missing
    // elements; an empty one of length 2000000000 stays a named array with no entries. Inherited
    // members are written too, unless hidden by an own member or made by addProperty, and a
    // prototype that leads back to its object ends the walk. A name of 65536 letters is left out,
    // since its length has only 16 bits.
    const struct {
        std::string make, bytes;
        bool isStrict = false;
    } cases[] = {
        {"return 3;", "00 4008000000000000"},
        {"return 'ä';", "02 0002 C3A4"},
        {"return [true, null, undefined, _root, function() {}, new Sound()];",
         "0A 00000006 0101 05 06 06 06 0D", true},
        {"var a = [1]; a[2] = 1; return a;", "08 00000003 000130" + kOne + "000132" + kOne + kEnd},
        {"var a = []; a.n = 1; return a;", "08 00000000 00016E" + kOne + kEnd, true},
        {"var a = []; a.length = 2000000000; return a;", "08 77359400" + kEnd, true},
        {"var o = {}; o.a = o; o.b = []; o.c = o.b; return o;",
         "03 000161 070000 000162 0800000000" + kEnd + "000163 070001" + kEnd},
        {"var o = {a: 1}; o.h = 1; ODSetPropFlags(o, 'h', 1); o.__proto__ = {a: 2}; o.__proto__.b = null; "
         "return o;",
         "03 000161" + kOne + "000162 05" + kEnd},
        {"function C() {} C.prototype.b = null; C.prototype.p = 1; "
         "C.prototype.addProperty('p', function() { return 1; }, null); return new C();",
         "03 000162 05" + kEnd},
        {"var o = {a: 1}; o.__proto__ = o; return o;", "03 000161" + kOne + kEnd},
        {"var q = []; while (q.length < 40) q.push(null); q.shift(); q.splice(2); var o = {}; o[0] = 1; "
         "o.__proto__ = q; return o;",
         "03 000130" + kOne + "000131 05" + kEnd},
        {"var n = 'x'; for (var i = 0; i < 16; i++) n += n; var o = {}; o[n] = 1; return o;", "03" + kEnd},
        {"return new Point();", "10 0002 7074 0004 7365656E 06" + kEnd},
        {"var p = new Point(); Object.registerClass('pt', function() {}); return p;",
         "10 0002 7074 0004 7365656E 06" + kEnd},
        {"Object.registerClass('pt', null); return new Point();", "03 0004 7365656E 06" + kEnd},
        {"return new Date(2);", "0B 4000000000000000 FFC4"},
        {"var x = new XML('<a/>'); return [x, x];", "0A 00000002 0F 00000005 3C61202F3E 070001", true},
    };
    for (const auto& c : cases) {
        using enum Ork1AmfWriter::Arrays;
        EXPECT_EQ(toHex(asBytes(Script(c.make).written(c.isStrict ? kStrictWherePossible : kNamed))),
                  toHex(asBytes(fromHex(c.bytes))))
            << c.make;
    }
    // One letter doubled 16 times makes 65536, one more than a 16-bit length can hold, so the long
    // string form is used.
    Script longText("var n = 'x'; for (var i = 0; i < 16; i++) n += n; return n;");
    EXPECT_TRUE(longText.written().starts_with(fromHex("0C 00010000 78")));
}

TEST(Ork1Amf, readsEachKindOfValueAndWhateverElse) {
    // Damaged input still yields a value: none at all reads as 0, a string longer than the input
    // as an empty one, and a list that claims 0x7FFFFFFF elements stops soon after the bytes run
    // out. Point has no seen if its end marker is missing. Objects of unknown classes are
    // instances of Object from version 8, not in version 7.
    const struct {
        std::string bytes, look, seen;
        int version = 8;
    } cases[] = {
        {"0A 00000008 0105 05 06 0D 0E 7F 04000161 0C0000000162", "",
         "true,null,undefined,undefined,undefined,undefined,a,b"},
        {"08 00000003 000131" + kOne + "00016E" + kOne + kEnd, "[v instanceof Array, v.length, v[1], v.n]",
         "true,3,1,1"},
        {"03 000161 070000 000162 070001" + kEnd, "[v.a == v, v.b, v instanceof Object]",
         "true,undefined,true"},
        {"0A 00000004 0B4000000000000000FFFF 0F000000043C612F3E 03" + kEnd + "070002",
         "[v[0].getTime(), v[1].firstChild.nodeName, v[1].status, v[3] == v[2]]", "2,a,0,true"},
        // The second machine counts dates.
        {"0A 00000005 0B4000000000000000FFFF 03" + kEnd + "070002 070001 070003",
         "[v[2] == v[1], v[3] == v[0], v[4]]", "true,true,undefined"},
        {"10 00027074 000178" + kOne + kEnd, "[v instanceof Point, v.seen]", "true,1"},
        {"10 00027074 000178" + kOne, "v.seen", "undefined"},
        {"10 00013F" + kEnd, "v instanceof Object", "true"},
        {"10 00013F" + kEnd, "v instanceof Object", "false", 7},
        {"", "", "0"},
        {"0C 7FFFFFF0 61", "v.length", "0"},
        {"0A 7FFFFFFF 05", "[v[0], v[1], v[2]]", "null,0,undefined"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Script("", c.look, c.version).read(fromHex(c.bytes)), c.seen) << c.bytes;
}

// Its last objects have numbers that no reference can name.
TEST(Ork1Amf, needsNoStackForLongLists) {
    if (getenv("ZINDO_GC")) GTEST_SKIP() << "too many objects for a collector that runs all the time";
    // The outermost object has number 0 and the innermost 70000, more than the 65535 that a
    // reference can hold, so its self is lost while the chain arrives whole.
    Script script("var o = {}; o.self = o; for (var i = 0; i < 70000; i++) o = {next: o}; return o;",
                  "function() { for (var n = 0; v.next; n++) v = v.next; return [n, v.self]; }()");
    EXPECT_EQ(script.read(script.written()), "70000,undefined");
}

TEST(Ork1Amf, carriesTheMembersOfStoredObjects) {
    Script script("var o = {a: 1}; o.f = function() {}; o.n = null; o.me = o; return o;",
                  "[v.a, v.n, v.me == v]");
    Ork1Object& data = *script.make().object();
    auto firstLetter = [](Ork1Atom name) { return uint8_t(name.text()->utf8()[0]); };
    Ork1AmfWriter stored(script.machine()), events(script.machine());
    // The data starts with the number 7, and each member is followed by the byte that the callback
    // returns for its name. The function f is left out, and me refers to the data object itself as
    // number 0.
    EXPECT_TRUE(stored.writeSharedObjectData(data, 7, firstLetter));
    EXPECT_EQ(asText(stored.stream.bytes),
              fromHex("00000007 000161" + kOne + "61 00016E 05 6E 00026D65 070000 6D"));
    EXPECT_TRUE(events.writeDataMembers(
        data, [&](Ork1Atom name) { return firstLetter(name) != 'm'; }, true));
    // Each member has a kind and a size here. For a that is 12 bytes, 3 of name and 9 of number;
    // null has another kind and only its name. The callback keeps me out.
    EXPECT_EQ(asText(events.stream.bytes), fromHex("03 0000000C 000161" + kOne + "0A 00000003 00016E"));

    Ork1Object* const copy = script.machine().newPlainObject();
    std::string states;
    Ork1AmfReader reader(script.machine(), stored.stream.bytes);
    // The copy takes number 0 as the original did, so its me leads to the copy.
    EXPECT_EQ(reader.readSharedObjectData(*copy, stored.stream.bytes.size(),
                                          [&](Ork1Atom, uint8_t state) { states += char(state); }),
              7u);
    EXPECT_EQ(states + script.look(Ork1Atom::rawObject(copy)), "anm1,null,true");
}

TEST(Ork1Amf, keepsUnknownClassesInFilesButSendsPlainObjects) {
    Script script("");
    // The class name "?" is registered nowhere, yet it stays with the object: stored again, the
    // bytes are the same. A message drops the name and marks the object as a plain one.
    const std::string file = fromHex("00000000 00016F 10 00013F" + kEnd + "00");
    Ork1Object* const data = script.machine().newPlainObject();
    Ork1AmfReader(script.machine(), asBytes(file))
        .readSharedObjectData(*data, file.size(), [](Ork1Atom, uint8_t) {});
    Ork1AmfWriter stored(script.machine()), message(script.machine());
    stored.writeSharedObjectData(*data, 0, [](Ork1Atom) { return 0; });
    EXPECT_EQ(asText(stored.stream.bytes), file);
    message.writeValue(Ork1Atom::rawObject(data));
    EXPECT_EQ(asText(message.stream.bytes), fromHex("03 00016F 03" + kEnd + kEnd));
}

}  // namespace
