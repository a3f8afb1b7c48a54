/*
 * Opens movies one after another or side by side on the same stored object and reads with a last
 * movie what has stayed in the file. A Stage is a movie in a window of its own. As a temporary in
 * a statement it is opened and closed there, and closing saves its data even without flush().
 * Blocks around named stages therefore decide who saves last. Scripts are put together from a
 * header line, class definitions and an opening that sets so and d, and most tests run them in
 * both machines and in mixed pairs.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/host/file.h"
#include "security/storage/storage_state.h"
#include "tests/media/sound/stage.h"

// One stored object, and more than one movie that writes it: another window, another machine, another
// version.

namespace {

namespace fs = std::filesystem;

// The first line is the header of the movie and the rest its script. Code below cuts at the first
// line break, so a header must stay on one line. Both openings name the object x with the path
// '/', which makes movies with different addresses share it.
const std::string kOpen1 = "#movie 8\nvar so = SharedObject.getLocal('x', '/'), d = so.data;\n";
const std::string kOpen3 =
    "#movie 10 od3\nvar so:SharedObject = SharedObject.getLocal('x', '/'), d:Object = so.data;\n";

// Puts the classes right behind the header, ahead of getLocal(). An alias that is registered after
// the object has been read would come too late for what lies in it.
std::string with(const std::string& classes, const std::string& open) {
    return std::string(open).insert(open.find('\n') + 1, classes);
}
// Built from the openings above as the program starts, so it must stay below them.
const std::string kHero1 = with("function Hero() {} Object.registerClass('hero', Hero);", kOpen1),
                  kHero3 = with("class Hero { public var n:int; } registerClassAlias('hero', Hero);", kOpen3);

class SeveralWriters : public testing::Test {
  protected:
    // Runs once for a test. Tests that go through several cases clear the folder themselves at the
    // start of each.
    SeveralWriters() { fs::remove_all(host::folder(host::Folder::kData)); }

    // Finds the first stored object in the folder. Some movie must have saved one before, as the
    // search has no other end.
    static fs::path savedFile() {
        fs::recursive_directory_iterator entry(host::folder(host::Folder::kData) + "/#SharedObjects");
        while (entry->path().extension() != ".sol") ++entry;
        return entry->path();
    }
};

TEST_F(SeveralWriters, AnUpdateOfAGameFindsWhatItCanRead) {
    // The substr drops the header of kOpen3 but keeps its line break, so that classes can stand
    // between the new header and the opening.
    const auto game = [](const std::string& classes, const std::string& script) {
        return "#movie 10 od3\n" + classes + kOpen3.substr(kOpen3.find('\n')) + script;
    };
    const std::string hero = "class Hero { public var level:int; BODY } registerClassAlias('hero', Hero);";
    const auto withBody = [&](const std::string& body) {
        std::string text = hero;
        return text.replace(text.find("BODY"), 4, body);
    };
    const std::string bag = R"(class Bag implements IExternalizable {
        public var gold:int;
        public function writeExternal(out:ObjectOutput):void { out.writeInt(gold); }
        public function readExternal(data:ObjectInput):void { gold = data.readInt(); }
      } registerClassAlias('bag', Bag);)";
    const std::string save =
        "d.a = 1; d.hero = new Hero(); d.hero.level = 7; d.bag = new Bag(); d.bag.gold = 9; d.z = 'last';";
    const std::string show = "trace([d.a, d.hero is Hero, d.hero.level, d.bag is Bag, d.bag.gold, d.z]);";
    // What an update declares, and what it can then read of a file that the first version of the
    // game has written.
    const struct {
        std::string classes, seen;
    } updates[] = {
        {withBody("function Hero(name:String) {}") + bag, "1,7,9,last"},
        {withBody("function Hero() { throw new Error('no'); }") + bag, "1,7,9,last"},
        {withBody(""), "1,7,,"},  // nothing tells where the bag ends, and so what follows it
        {"", "1,7,,"},
    };
    for (const auto& [classes, seen] : updates) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(game(withBody("") + bag, save)); }
        // The second round reads what the first has written, so a loss on the way back to the file
        // would show here.
        for (int i = 0; i < 2; ++i) {
            const std::string trace =
                Stage(game(classes,
                           "trace([d.a, d.hero.level, d.bag ? d.bag.gold : '', d.z || '']); d.a = 1; "
                           "d.more = " +
                               std::to_string(i) + ";"))
                    .trace();
            // Compares only the end, since the trace may also hold messages from before, as when a
            // constructor throws.
            EXPECT_TRUE(trace.ends_with(seen + " ")) << classes << trace;
        }
        // The first version still finds everything, also what the update could not read: such
        // members have to stay in the file as they were. The 1 is from the second round.
        EXPECT_EQ(Stage(game(withBody("") + bag, show + "trace(d.more);")).trace(), "1,true,7,true,9,last 1 ")
            << classes;
    }
}

TEST_F(SeveralWriters, WhatFailsToBeWrittenIsLeftOutAlone) {
    // Two things that fail as they are written: a getter that throws once "fails" is set, and an
    // object that throws when its members are counted up. The flag is false at first so that
    // reading works.
    const std::string item = R"(#movie 10 od3
        class Item {
          public static var fails:Boolean = false;
          public var n:int = 5;
          public function get name():String { if (fails) throw new Error("no name"); return "sword"; }
          public function set name(value:String):void {}
        }
        registerClassAlias("item", Item);
        dynamic class Odd extends Proxy {
          override proxy function nextNameIndex(i:int):int { throw new Error("odd"); }
        })" + kOpen3.substr(kOpen3.find('\n'));
    { Stage(item + "d.odd = 'before';"); }
    EXPECT_TRUE(Stage(item + R"(Item.fails = true; d.item = new Item(); d.ns = {a: 1, b: new Namespace("x")};
                                d.odd = new Odd(); d.last = 2; trace(so.flush());)")
                    .trace()
                    .ends_with("true "));
    // Of the item only the name is missing, and of ns only b. Nothing of the new Odd could be
    // written, so the value from before stays, and d.last is saved although it comes after all the
    // failures.
    EXPECT_EQ(Stage(item + "trace([d.item.n, d.ns.a, d.ns.b, d.odd, d.last]);").trace(), "5,1,,before,2 ");
}

TEST_F(SeveralWriters, EachWindowWritesWhatItHasChanged) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        for (const std::string& other : {kOpen1, kOpen3}) {
            fs::remove_all(host::folder(host::Folder::kData));
            { Stage(open + "d.kept = [1, {a: 2}]; d.gone = 1; d.both = 0; d.list = [1]; d.seen = 1;"); }
            {
                // Works in its second frame, so that the other movie has run and saved in between.
                // Its own flush() must then take over what is new in the file before the trace in
                // the same call.
                Stage first(
                    open +
                    "var n = 0; function work(e) { if (++n == 2) { d.mine = 1; d.both = 'mine';"
                    "so.flush(); trace([d.gone, d.theirs, d.seen]); } }" +
                    (open == kOpen1 ? "onEnterFrame = work;" : "addEventListener('enterFrame', work);"));
                // The time is noted before the other movie writes and put back afterwards, so that
                // the file looks untouched by its date. The change has to be noticed in another
                // way.
                const fs::path file = savedFile();
                const fs::file_time_type time = fs::last_write_time(file);
                {
                    Stage(other +
                          "delete d.gone; d.theirs = 2; d.both = 'theirs'; d.list.push(5); d.seen = 2;");
                }
                fs::last_write_time(file, time);  // many systems count it in steps of some milliseconds
                first.play(400);
                // The other's changes are in the data right after flush(). The deleted member
                // shows as "undefined" in one machine and as nothing in the other.
                EXPECT_EQ(first.trace(), open == kOpen1 ? "undefined,2,2 " : ",2,2 ") << open << other;
            }
            // Whoever has changed a member wins. Both have changed d.both, and there the later
            // writer does. The list has two entries, as the first movie has left it alone.
            EXPECT_EQ(
                Stage(open + "trace([d.kept[1].a, d.gone == null, d.both, d.list.length, d.mine, d.theirs]);")
                    .trace(),
                "2,true,mine,2,1,2 ")
                << open << other;
        }
    }
}

// Tests and carts set their data back as they start. One that was opened twice does so in both windows.
TEST_F(SeveralWriters, AWindowThatNobodyHasUsedTakesNothingFromTheOther) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        // Changes its data by itself: the answers are emptied after half a second, and the time is
        // set each second. Neither of these may count as a use by the user.
        const std::string quiz = open +
                                 "setTimeout(function() { d.answers = []; }, 500);"
                                 "setInterval(function() { d.time = getTimer(); }, 1000);" +
                                 (open == kOpen1 ? "Key.addListener({onKeyDown: answer});"
                                                 : "stage.addEventListener('keyDown', answer);") +
                                 "function answer(e) { d.answers = ['right']; so.flush(); }";
        for (const bool isFirstUsed : {false, true}) {
            fs::remove_all(host::folder(host::Folder::kData));
            { Stage(open + "d.answers = ['old'];"); }
            {
                // Stages end in the opposite order, so the first one saves last. In the round
                // where the second was used, its old empty answers must not replace the right
                // ones.
                Stage first(quiz);
                first.play(3000);
                Stage second(quiz);  // which closes before the first
                second.play(3000);
                host::sendKey((isFirstUsed ? first : second).player->window(), {.key = 65, .down = true});
            }
            EXPECT_EQ(Stage(open + "trace(d.answers);").trace(), "right ") << open << isFirstUsed;
        }
    }
}

// However soon the user has begun, and also what is still as it was at the start.
TEST_F(SeveralWriters, TheGameThatWasPlayedLastIsSavedWhole) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        // Resets both values at the start. A key then changes the points alone, so the level shows
        // whether the rest is saved as well.
        const std::string game = open + "d.level = 1; d.points = 0;" +
                                 (open == kOpen1 ? "Key.addListener({onKeyDown: act});"
                                                 : "stage.addEventListener('keyDown', act);") +
                                 "function act(e) { d.points += 5; }";
        for (const int wait : {0, 3000}) {
            fs::remove_all(host::folder(host::Folder::kData));
            {
                // The key is pressed at once or after three seconds. Then a movie in another
                // window saves 9 and 900, and the game closes after it.
                Stage last(game);
                last.play(wait);
                host::sendKey(last.player->window(), {.key = 65, .down = true});
                last.play(3000);
                { Stage(open + "d.level = 9; d.points = 900;"); }
            }
            // The points are 0 and 5 from the key. The level is 1, though nothing has changed it
            // since the start: 9 with 5 points would be a mixture that was never played.
            EXPECT_EQ(Stage(open + "trace([d.level, d.points]);").trace(), "1,5 ") << open << wait;
        }
    }
}

// Here the user only steers with the mouse, and has clicked on the page before.
TEST_F(SeveralWriters, AGameThatAnotherPageHasBegunIsSavedWhole) {
    // A second movie inside the source of the first, between #file and #end. It changes its points
    // only a second after it has begun.
    const std::string game =
        "#file game.zmv\n" + kOpen1 + "setTimeout(function() { d.points = 5; }, 1000);\n#end\n";
    {
        Stage window("#movie 8\n" + game + "onMouseDown = function() { loadMovieNum('game.zmv', 0); };");
        // This click makes the page load the game into level 0, in its own place. The game itself
        // gets no input.
        host::sendMouse(window.player->window(),
                        {.kind = host::MouseInput::kDown, .x = 9, .y = 9, .button = 1});
        // Long enough for the game to load and open its object, and too short for its timer. So
        // the zero of the other movie is saved between the two.
        window.play(500);
        { Stage(kOpen1 + "d.points = 0;"); }
        window.play(2000);
    }
    EXPECT_EQ(Stage(kOpen1 + "trace(d.points);").trace(), "5 ");
}

// Nobody has used it, but what it yields to has been saved by itself.
TEST_F(SeveralWriters, TheLastChangeInAWindowStaysThoughAnotherMovieInItHasSaved) {
    // A guest of the older machine that saves 5 by itself as soon as it runs.
    const std::string game =
        "#file game.zmv\n#movie 8 od2\nvar so = SharedObject.getLocal('x', '/');"
        "so.data.points = 5; so.flush();\n#end\n";
    {
        // The file part goes in behind the header. After a second, when the guest has saved, the
        // hall sets 7 in its own data, which are written when the window closes.
        Stage hall(with(game, kOpen3) +
                   "addChild(new Loader()).load(new URLRequest('game.zmv'));"
                   "setTimeout(function():void { d.points = 7; }, 1000);");
        hall.play(2000);
    }
    // The hall's later change must win over the guest's 5, though both come from one window.
    EXPECT_EQ(Stage(kOpen3 + "trace(d.points);").trace(), "7 ");
}

TEST_F(SeveralWriters, AGameKeepsItsPointsWhileTheSameIsOpenedAgain) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        fs::remove_all(host::folder(host::Folder::kData));
        // Sets the points to 0 at the start. The first key makes them 7, and later keys change
        // only the shots, so a second trace shows whether the points were overwritten meanwhile.
        const std::string game = open + "d.points = 0; var keys = 0;" +
                                 (open == kOpen1 ? "Key.addListener({onKeyDown: act});"
                                                 : "stage.addEventListener('keyDown', act);") +
                                 "function act(e) { if (++keys == 1) d.points = 7; d.shots = keys;"
                                 "so.flush(); trace(d.points); }";
        Stage first(game);
        const auto act = [&] { host::sendKey(first.player->window(), {.key = 65, .down = true}); };
        act();
        // The same game again, whose start sets the points to 0 in its own window while the first
        // is still being played.
        Stage second(game);
        second.play(3000);
        act();
        // At the second key flush() meets whatever the other window has written. A 0 here would
        // mean that the start of an unused window had won.
        EXPECT_EQ(first.trace(), "7 7 ") << open;
    }
}

TEST_F(SeveralWriters, WhatAnotherWindowSavesAfterTheUserHasDeletedAllStays) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        for (const std::string& other : {kOpen1, kOpen3}) {
            fs::remove_all(host::folder(host::Folder::kData));
            { Stage(open + "d.old = d.both = 1;"); }
            {
                // Holds the old values in memory and makes its own change only in the second
                // frame, after the deletion and after the other movie.
                Stage first(
                    open + "var n = 0; function work(e) { if (++n == 2) d.mine = 1; }" +
                    (open == kOpen1 ? "onEnterFrame = work;" : "addEventListener('enterFrame', work);"));
                // As if the user had deleted the data of the local files while the movie is open.
                StorageState::of(*first.player).objects.deleteSites(storageSites("file:///"));
                { Stage(other + "d.both = d.theirs = 2;"); }
                first.play(400);
            }
            // The open movie brings back d.old, which it still has, and adds its own member. It
            // has not changed d.both, so the 2 that was saved after the deletion stays.
            EXPECT_EQ(Stage(open + "trace([d.old, d.both, d.mine, d.theirs]);").trace(), "1,2,1,2 ")
                << open << other;
        }
    }
}

// What it has kept of them are still the data when another part of it opens them again.
TEST_F(SeveralWriters, AMovieThatKeepsOnlyTheDataGoesOnToSaveThem) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        for (const std::string& other : {kOpen1, kOpen3}) {
            fs::remove_all(host::folder(host::Folder::kData));
            { Stage(open + "d.old = 1; d.list = [1];"); }
            {
                // Lets go of the shared object and keeps d. In the second frame it opens the
                // object again without storing the result and then writes to the d it had before.
                Stage first(
                    open + "so = null; var n = 0;" +
                    "function work(e) { if (++n == 2) { SharedObject.getLocal('x', '/'); d.mine = 1; } }" +
                    (open == kOpen1 ? "onEnterFrame = work;" : "addEventListener('enterFrame', work);"));
                { Stage(other + "delete d.old; d.list.push(2); d.theirs = 2;"); }
                // Collects what nothing holds any more. The data must stay tied to their file even
                // so, or d.mine would go to an object that nobody saves.
                first.player->gc->collect();
                first.play(400);
            }
            // The reopened object has to be the same data with the other's changes taken in: d.old
            // is gone, the list has its second entry and both new members are there.
            EXPECT_EQ(Stage(open + "trace([d.old == null, d.list.length, d.mine, d.theirs]);").trace(),
                      "true,2,1,2 ")
                << open << other;
        }
    }
}

// What lies behind an object that only its class can read has no names in the file.
TEST_F(SeveralWriters, WhatAnotherWindowDeletesStaysDeletedWhateverStandsBeforeIt) {
    // Bag writes its content itself, and the file does not say how long it is. Only a reader that
    // has the class finds what follows.
    const std::string bag =
        "#movie 10 od3\n"
        R"(class Bag implements IExternalizable {
        public var gold:int;
        public function writeExternal(out:ObjectOutput):void { out.writeInt(gold); }
        public function readExternal(data:ObjectInput):void { gold = data.readInt(); }
      } registerClassAlias('bag', Bag);)" +
        kOpen3.substr(kOpen3.find('\n'));
    { Stage(bag + "d.bag = new Bag(); for (var i:int = 0; i < 9; ++i) d['item' + i] = i;"); }
    {
        // Keeps d but not the shared object, and opens it again when a key comes. By then the
        // other movie has deleted the nine items that stand behind the bag.
        Stage first(bag + R"(so = null;
            stage.addEventListener('keyDown', function(e:KeyboardEvent):void {
                so = SharedObject.getLocal('x', '/'); so.data.mine = 1; });)");
        { Stage(bag + "for (var i:int = 0; i < 9; ++i) delete d['item' + i]; d.theirs = 2;"); }
        first.player->gc->collect();
        host::sendKey(first.player->window(), {.key = 65, .text = "a", .down = true});
    }
    // An item in this list would have been brought back from the first window's memory, because
    // its deletion could not be seen behind the bag.
    EXPECT_EQ(Stage(bag + R"(var names:Array = []; for (var name:String in d) names.push(name);
                             trace(names.sort());)")
                  .trace(),
              "bag,mine,theirs ");
}

TEST_F(SeveralWriters, MembersGoOnToShareWhatTheyHold) {
    for (const std::string& open : {kOpen1, kOpen3}) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(open + "d.hero = {bag: ['sword']}; d.bag = d.hero.bag; d.kept = [{n: 1}];"); }
        {
            // Saves when the block ends, so after the other movie. Each changes a different
            // member, and both of these refer to objects that are reached in a second way, too.
            Stage first(open + "d.hero.level = 2;");
            Stage(open + "d.theirs = d.kept[0];");
        }
        // Equality here is identity: a merge that copied members one by one would give equal
        // content in separate objects, and the last two would be false.
        EXPECT_EQ(Stage(open + "trace([d.hero.level, d.theirs == d.kept[0], d.hero.bag == d.bag]);").trace(),
                  "2,true,true ")
            << open;
    }
}

TEST_F(SeveralWriters, TheFirstMachineKeepsWhatOnlyTheSecondKnows) {
    {
        // Mixes types that the first machine has with some that it has not, and adds references:
        // d.o holds itself, and d.again is the same object once more.
        Stage(kOpen3 + R"(
        d.bytes = new ByteArray(); d.bytes.writeInt(5); d.v = new <Number>[1.5, 2]; d.s = "x"; d.xml = <a><b/></a>;
        d.when = new Date(5); d.o = {n: 1, when: d.when}; d.o.self = d.o; d.again = d.o; d.table = new Dictionary();
        d.table.a = 4;)");
    }
    // Reads the foreign values as what comes nearest, a vector as a list and a dictionary as an
    // object, and then changes other members, so that the file has to be written anew.
    EXPECT_EQ(Stage(kOpen1 + R"(trace([d.v[0], d.v.length, d.s, d.when.getTime(), d.o.n, d.o.self == d.o,
                                       d.table.a, d.xml.firstChild.nodeName]);
                                d.s = "y"; d.list = [1, "two"]; d.o.n = 2;)")
                  .trace(),
              "1.5,2,x,5,1,true,4,a ");
    // The bytes, the vector and the dictionary have their types back. writeInt() had written four
    // bytes, hence the length.
    EXPECT_EQ(
        Stage(kOpen3 + R"(trace([d.bytes.length, d.v is Vector.<Number>, d.s, d.list, d.o.n, d.o.self == d.o,
                                       d.table is Dictionary, d.xml.b.length()]);)")
            .trace(),
        "4,true,y,1,two,2,true,true,1 ");
}

// A game's first version has written AMF0, which is no choice of the second one.
TEST_F(SeveralWriters, AnOldFileTakesWhatOnlyAmf3CanSay) {
    const std::string bag =
        "#movie 10 od3\n"
        R"(class Bag implements IExternalizable {
        public var gold:int;
        public function writeExternal(out:ObjectOutput):void { out.writeInt(gold); }
        public function readExternal(data:ObjectInput):void { gold = data.readInt(); }
      } registerClassAlias('bag', Bag);)" +
        kOpen3.substr(kOpen3.find('\n'));
    // Each value is saved into a file that began as AMF0, which has no way to write it with its
    // type.
    const struct {
        const char *save, *show, *seen;
    } values[] = {
        {"d.v = new ByteArray(); d.v.writeInt(5);", "[d.v is ByteArray, d.v.length]", "true,4"},
        {"d.v = {deep: [new <int>[1, 2]]};", "[d.v.deep[0] is Vector.<int>, d.v.deep[0]]", "true,1,2"},
        {"d.v = new <String>['a'];", "[d.v is Vector.<*> || d.v is Vector.<String>, d.v]", "true,a"},
        {"d.v = new Dictionary(); d.v[d.old] = 7;", "[d.v is Dictionary, d.v[d.old]]", "true,7"},
        {"d.v = <a><b/></a>;", "[d.v is XML, d.v.b.length()]", "true,1"},
        {"d.v = new Bag(); d.v.gold = 3;", "[d.v is Bag, d.v.gold]", "true,3"},
    };
    for (const auto& [save, show, seen] : values) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(kOpen1 + "d.old = {n: 1, when: new Date(5)}; d.old.me = d.old;"); }
        // The first trace shows that the movie still finds encoding 0 and the old object. Saving
        // the new value is what has to change the file.
        EXPECT_EQ(Stage(bag + "trace(so.objectEncoding, d.old.n); d.more = 1;" + save).trace(), "0 1 ");
        { Stage(kOpen1 + "d.old.n++;"); }
        // The encoding is 3 now, and the object from the old file still refers to itself. Its n is
        // 2 because the first machine has written once more in between and has kept the foreign
        // value, too.
        EXPECT_EQ(
            Stage(bag + "trace(so.objectEncoding, d.old.n, d.old.me == d.old, d.more); trace(" + show + ");")
                .trace(),
            std::string("3 2 true 1 ") + seen + " ")
            << save;
    }
    // Who has chosen it keeps it.
    fs::remove_all(host::folder(host::Folder::kData));
    { Stage(kOpen3 + "so.objectEncoding = 0; d.v = new ByteArray(); d.n = 1;"); }
    // Here the script has set 0 itself. That is kept at the price of the byte array, which does
    // not come back as one, while the plain number beside it does.
    EXPECT_EQ(Stage(kOpen3 + "trace(so.objectEncoding, d.v is ByteArray, d.n);").trace(), "0 false 1 ");
}

// Whatever movie lies around the game, and though no code runs when the window closes.
TEST_F(SeveralWriters, AGameIsSavedAndReadByItsOwnVersion) {
    // A movie of the given version that loads a game of version 9. The game's version, and not the
    // one of the hall, decides how its data are written.
    const auto hall = [](int version, const std::string& script) {
        return "#movie " + std::to_string(version) +
               " od3\n#file game.zmv\n#movie 9 od3\nvar so:SharedObject = SharedObject.getLocal('x', '/'), "
               "d:Object = so.data;\n" +
               script + "\n#end\naddChild(new Loader()).load(new URLRequest('game.zmv'));";
    };
    const std::string save = "d.items = new Dictionary(); d.items.sword = 5; d.last = 1;",
                      show = "trace([d.items is Dictionary, d.items.sword, d.last]); d.last++;";
    for (const int version : {9, 10}) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(hall(version, save)).play(300); }
        // In version 9 the dictionary is stored as a plain object, hence false, but its content is
        // there. The 2 in the second round shows that d.last++ was saved by closing alone.
        for (const char* expected : {"false,5,1 ", "false,5,2 "}) {
            Stage game(hall(version, show));
            game.play(300);
            EXPECT_EQ(game.trace(), expected) << version;
        }
    }
    // What the game has been given by a newer one, as older players have written it for the hall.
    fs::remove_all(host::folder(host::Folder::kData));
    { Stage(kOpen3 + save + "d.list = new <int>[7]; d.behind = 2;"); }
    // These data come from version 10 with their types, and the game of version 9 must read them
    // all, also the member behind the vector.
    Stage game(hall(9, show + "trace([d.list, d.behind]);"));
    game.play(300);
    EXPECT_EQ(game.trace(), "true,5,1 7,2 ");
}

// Not only when another member has changed, but however near the change lies.
TEST_F(SeveralWriters, TheFirstMachineLosesNothingOfWhatItChanges) {
    // Heroes carry values that the first machine lacks, a byte array and typed vectors among them.
    // The length of the name is put into the face, so that a mixed-up hero can be recognised
    // later.
    const std::string open = R"(#movie 10 od3
        class Hero {
          public var name:String, face:ByteArray, hits:Vector.<int>, friends:Vector.<Hero>, look:XML;
        }
        registerClassAlias("hero", Hero);
        XML.ignoreWhitespace = false;
        function bytes(...values):ByteArray {
          var made:ByteArray = new ByteArray();
          for each (var value:int in values) made.writeByte(value);
          return made;
        }
        function hero(name:String):Hero {
          var made:Hero = new Hero();
          made.name = name;
          made.face = bytes(name.length);
          made.hits = new <int>[1, -2];
          made.friends = new Vector.<Hero>();
          made.look = <look hat="yes">a <b>red</b> one</look>;
          return made;
        })" + kOpen3.substr(kOpen3.find('\n'));
    // The heroes refer to each other in a circle, and the leader, a face and a key of the
    // dictionary refer to objects that also stand elsewhere. A copy in place of a reference would
    // show.
    const std::string save = R"(
        var ann:Hero = hero("Ann"), bo:Hero = hero("Bo"), cleo:Hero = hero("Cleo");
        ann.friends.push(bo, cleo); bo.friends.push(ann);
        d.party = [ann, bo, cleo]; d.leader = ann; d.face = ann.face; d.files = [bytes(1), bytes(1, 2), bytes(1, 2, 3)];
        d.scores = new Dictionary(); d.scores[bo] = {points: 5}; d.scores["all"] = 9; d.when = new Date(5);
        d.same = {when: d.when, text: "a\0b", deep: [{v: new <Number>[0.5], n: 1}]};)";
    // "change" is run by the first machine, which has none of the classes, and "show" by the
    // second one afterwards. The first row changes nothing, and the others touch something that
    // lies right beside foreign values, such as one entry of d.party.
    const struct {
        std::string change, show, expected;
    } changes[] = {
        {"", "[ann.name, d.leader == ann]", "Ann,true"},
        {"d.party[0].name = 'Anna';",
         "[d.leader.name, d.leader == ann, ann.friends[0] == bo, ann.friends is Vector.<Hero>]",
         "Anna,true,true,true"},
        {"d.party.shift(); d.files.splice(1, 1);", "[d.party.length, d.party[0].face[0], d.files[1].length]",
         "2,2,3"},
        {"d.party[1].friends.push(d.party[2]);",
         "[bo.friends.length, bo.friends[1] == cleo, d.scores[bo].points]", "2,true,5"},
        {"d.party[1].hits.push(7); d.scores.all++;",
         "[bo.hits is Vector.<int>, bo.hits, d.scores.all, d.scores[bo].points]", "true,1,-2,7,10,5"},
        {"d.party[0].look.firstChild.attributes.hat = 'no';",
         "[ann.look.@hat, ann.look.b, '[' + ann.look.text() + ']']", "no,red,[a  one]"},
        {"d.same.deep[0].n++;",
         "[d.same.when == d.when, d.same.text.length, d.same.deep[0].v is Vector.<Number>]", "true,3,true"},
        {"d.copy = d.files[2]; d.hero = d.leader; delete d.leader;",
         "[d.copy == d.files[2], d.hero == ann, d.leader]", "true,true,"},
    };
    for (const auto& [change, show, expected] : changes) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(open + save); }
        { Stage(kOpen1 + change); }
        // Heroes are found by the beginning of the name, so "Ann" also finds "Anna". Her face
        // still says 3 while her new name has 4 letters, which is why the check of the length lets
        // her pass.
        const std::string trace = Stage(open + R"(
            function named(name:String):Hero {
              for each (var each:Hero in d.party) if (each.name.indexOf(name) == 0) return each;
              return null;
            }
            var ann:Hero = named("Ann"), bo:Hero = named("Bo"), cleo:Hero = named("Cleo");
            for each (var each:Hero in d.party) trace(each.face[0] == each.name.length || each == ann,
              each.look.b == "red", each.hits[1], each.friends is Vector.<Hero>);
            trace()" + show + ");")
                                      .trace();
        // The expected text stands at the end, behind the lines about each hero.
        EXPECT_TRUE(trace.ends_with(" " + expected + " ")) << change << trace;
        // One "false" in those lines means that a hero has lost something. For this reason no
        // expected text may contain the word.
        EXPECT_EQ(trace.find("false"), trace.npos) << change << trace;
    }
}

TEST_F(SeveralWriters, ClassesThatTheFirstMachineDoesNotKnowKeepTheirNames) {
    const std::string save = "d.when = new Date(5); d.list = [new Hero(), 2]; d.list[0].n = 1;";
    // The class is written by one machine and read by the same or the other one. The last row has
    // the second machine write in AMF0.
    const struct {
        std::string first, last;
    } games[] = {{kHero1, kHero1}, {kHero1, kHero3}, {kHero3 + "so.objectEncoding = 0;", kHero3}};
    for (const auto& [first, last] : games) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(first + save); }
        { Stage(kOpen1 + "d.list[0].n++; d.list.push(d.list[0]);"); }
        // The movie in between knows no Hero, yet it has raised n from 1 to 2 and added the same
        // object again at index 2. Both entries must still be one Hero.
        EXPECT_EQ(
            Stage(last + "trace([d.list[0] instanceof Hero, d.list[0].n, d.list[2] == d.list[0]]);").trace(),
            "true,2,true ")
            << first << last;
    }
}

TEST_F(SeveralWriters, AWindowGivesBackNothingOldWhateverItHasTakenFromAnother) {
    for (const std::string& game : {kHero1, kHero3}) {
        fs::remove_all(host::folder(host::Folder::kData));
        { Stage(game + "d.score = 100; d.sword = 1;"); }
        {
            // Saves in each frame, and so again and again while the games write. It knows no Hero
            // either, but changes one as soon as it has come from the file.
            Stage lobby(kOpen1 + R"(d.news = new XML('<news/>');
                onEnterFrame = function() { d.visits++; if (d.hero) d.hero.n = 7; so.flush(); };)");
            // After each game the lobby plays on and takes over what is new. The empty change at
            // the end gives it one more chance to write back something it took before.
            for (const char* change : {"d.hero = new Hero();", "d.score = 400; delete d.sword;", ""}) {
                { Stage(game + change); }
                lobby.play(400);
            }
        }
        // 100 points or a sword here would be old values that the lobby had kept from an earlier
        // reading.
        EXPECT_EQ(
            Stage(game + "trace([d.score, d.sword == null, d.hero instanceof Hero, d.hero.n]);").trace(),
            "400,true,true,7 ")
            << game;
    }
}

// Behind a date the machines number objects differently.
TEST_F(SeveralWriters, ObjectsBehindADateStayThemselves) {
    // The date comes first, so that the references after it depend on how it was counted. There
    // are links back to d.o, to the list and from d.o to itself, and a second date in the middle.
    const std::string
        save = R"(d.when = new Date(5); d.o = {n: 1}; d.list = [{n: 2}, d.o, {n: 3}]; d.again = d.list;
                                d.o.self = d.o; d.o.when = new Date(6); d.last = d.o;)",
        show =
            "trace([d.when.getTime(), d.o.n, d.list[1] == d.o, d.again == d.list, d.list[2].n, "
            "d.o.self == d.o, d.last == d.o]);";
    const std::string inAmf0 = kOpen3 + "so.objectEncoding = 0;";
    // Both writers use AMF0, one as its own format and the other by choice, and both readers have
    // to resolve the same links.
    for (const std::string& writer : {kOpen1, inAmf0}) {
        for (const std::string& reader : {kOpen1, kOpen3}) {
            fs::remove_all(host::folder(host::Folder::kData));
            { Stage(writer + save); }
            EXPECT_EQ(Stage(reader + show).trace(), "5,1,true,true,3,true,true ") << writer << reader;
        }
    }
}

TEST_F(SeveralWriters, ObjectsAreFoundInEveryRoot) {
    const fs::path all = fs::path(host::folder(host::Folder::kData)) / "#SharedObjects";
    { Stage(kOpen1 + "d.a = 1;"); }
    // The folder gets a known name, and an empty one that sorts before it is added. An object must
    // be found where it lies and not only in the first folder.
    fs::rename(fs::directory_iterator(all)->path(), all / "ZZZZZZZZ");
    fs::create_directories(all / "AAAAAAAA");
    EXPECT_EQ(Stage(kOpen1 + "trace(d.a); d.a = 2;").trace(), "1 ");
    EXPECT_EQ(Stage(kOpen3 + "trace(d.a);").trace(), "2 ");
    // Saving has to go back to the root where the object was found. A file here would be a second
    // copy, with an older one behind it.
    EXPECT_TRUE(fs::is_empty(all / "AAAAAAAA"));

    // With the last value each of them goes, too.
    for (const std::string& open : {kOpen1, kOpen3}) {
        // Clearing the object and deleting its last member must come to the same.
        for (const std::string last : {"so.clear();", "delete d.a;"}) {
            fs::remove_all(all / "AAAAAAAA");
            { Stage(open + "d.a = 3;"); }
            // Now both roots hold the object with the value 3. If one of the copies outlived the
            // deletion, the last movie would read 3 or 4 instead of undefined.
            fs::copy(all / "ZZZZZZZZ", all / "AAAAAAAA", fs::copy_options::recursive);
            { Stage(open + "d.a = 4;"); }
            { Stage(open + last); }
            EXPECT_EQ(Stage(kOpen1 + "trace(d.a);").trace(), "undefined ") << open << last;
        }
    }
    fs::remove_all(all / "AAAAAAAA");
    { Stage(kOpen1 + "d.a = 1;"); }

    // What a site may store is counted in all of them.
    const fs::path file = fs::recursive_directory_iterator(all / "ZZZZZZZZ")->path();
    fs::create_directories(all / "AAAAAAAA" / file.filename());
    // Lies in the root that the movie does not write to, in the folder of the same site.
    std::ofstream(all / "AAAAAAAA" / file.filename() / "big.sol") << std::string(99'000, 'x');
    // The text doubles from one character until it is no longer below 9000, so to 16384. Together
    // with the 99,000 bytes that is more than 115,000. Were the other root left out of the sum,
    // flush() would have no reason to answer "pending".
    EXPECT_EQ(
        Stage(kOpen1 + "for (var t = 'x'; t.length < 9000;) t += t; d.t = t; trace(so.flush());").trace(),
        "pending ");
}

}  // namespace
