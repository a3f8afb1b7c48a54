/*
 * Drives a real GTK window with xdotool and checks that text which an input method is still
 * composing is written once, and in its right place among keys, clicks, menus and changes of the
 * keyboard focus. Method picks one of the toolkit's modules. RemoteMethod and XMethod also replace
 * functions in the class of GtkIMMulticontext, to hold back, repeat or delay what passes through
 * it. That class is shared by the whole program, so their destructors restore it. The tests read
 * sketch.heard, a log of events, and sketch.typed, the text written.
 */
#include <algorithm>
#include <deque>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/host/clipboard.h"
#include "platform/host/closing.h"
#include "platform/host/dialog.h"
#include "platform/host/input_method.h"
#include "tests/platform/desktop/desktop.h"

namespace {

// The toolkit's own method for Vietnamese stands for all that compose words. Whoever uses the toolkit's
// simple one afterwards gets its letters, too, so these tests have a program of their own.
class Method {
  public:
    explicit Method(const char* name = "viqr") { choose(name); }
    ~Method() { choose(nullptr); }

  private:
    // The setting holds for the whole program; null leaves the choice to the toolkit again.
    static void choose(const char* name) {
        g_object_set(gtk_settings_get_default(), "gtk-im-module", name, nullptr);
    }
};

// Each case leaves an "a" unfinished and then does something that ends it. The word has to be in
// the log before the event that this causes.
TEST_F(Desktop, WhatAMethodComposesIsHandedOverBeforeAnythingElseHappens) {
    const Method method;
    EXPECT_TRUE(host::hasInputMethod());
    const std::string inView = "100 " + std::to_string(top + 20), a = "down 7F 0000 a";
    const struct {
        std::string action, next;
    } cases[] = {
        {"xdotool key Left", "down 7B 0000 "},
        {"xdotool key Return", "down 24 0000 "},
        {"xdotool mousemove " + inView + " click 1", "press 100,20 1"},
        {"xdotool mousemove 15 10 click 1", "opening 129"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.action);
        act("xdotool key a");
        // Cleared while the "a" is still being composed, so the word can only be logged by what
        // follows.
        sketch.heard.clear();
        act(c.action);
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard(c.next); }));
        const auto word = std::ranges::find(sketch.heard, a), next = std::ranges::find(sketch.heard, c.next);
        // A word that is missing fails here, too: find() then gives the end of the list, which is
        // not before `next`.
        EXPECT_LT(word, next) << testing::PrintToString(sketch.heard);
        // Leaves time for a second copy of the word, which the count would then show.
        act("sleep 0.2");
        EXPECT_EQ(std::ranges::count(sketch.heard, a), 1);
    }
    EXPECT_TRUE(runUntil(gtk_grab_get_current));  // the menu is there
    act("xdotool key Escape");
    EXPECT_TRUE(runUntil([] { return !gtk_grab_get_current(); }));

    act("xdotool key a");
    sketch.heard.clear();
    // Null gets nothing and leaves the word where it is. The view it belongs to gets it, and
    // asking takes it away, so the next call finds nothing.
    EXPECT_EQ(host::takeComposed(nullptr), "");
    EXPECT_EQ(host::takeComposed(&sketch.typed), "a");
    EXPECT_EQ(host::takeComposed(&sketch.typed), "");
    // The method joins "a" and "^" to one letter. The b cannot join them, so both come as one text
    // with b's own key.
    act("xdotool key a asciicircum b");
    EXPECT_TRUE(sketch.hasHeard("down 0B 0000 \u00E2b")) << testing::PrintToString(sketch.heard);
}

// As those that are programs of their own: it takes keys before the window hears them, and may hand over a
// word late, or once more.
class RemoteMethod : Method {
  public:
    RemoteMethod() {
        // The replacements have to be plain C functions, which can capture nothing, so they find
        // the old ones in static members. Thus there can be only one RemoteMethod at a time.
        hearKey_ = type_->filter_keypress;
        reset_ = type_->reset;
        type_->filter_keypress = [](GtkIMContext* context, GdkEventKey* event) {
            // The context belongs to the window under test; handOver() and drop() need it to speak
            // as its method.
            used_ = context;
            return hearKey_(context, event);
        };
        type_->reset = [](GtkIMContext* context) {
            reset_(context);
            // Comes after the real reset, as a second answer to the same request.
            if (!atReset.empty()) handOver(atReset);
        };
        // Sends one key through the new filter, which sets used_. The snooper below passes used_
        // on and must not run before that.
        act("xdotool key Left");
        const auto takeKey = [](GtkWidget*, GdkEventKey* event, gpointer) -> gint {
            // TRUE ends the key here, so the window never sees a press that the method has used.
            // Releases go on to the window.
            return event->type == GDK_KEY_PRESS && gtk_im_context_filter_keypress(used_, event);
        };
        G_GNUC_BEGIN_IGNORE_DEPRECATIONS
        snooper_ = gtk_key_snooper_install(takeKey, nullptr);
        G_GNUC_END_IGNORE_DEPRECATIONS
    }
    ~RemoteMethod() {
        G_GNUC_BEGIN_IGNORE_DEPRECATIONS
        gtk_key_snooper_remove(snooper_);
        G_GNUC_END_IGNORE_DEPRECATIONS
        type_->filter_keypress = hearKey_;
        type_->reset = reset_;
        // Comes last, as the lines above still write to the class.
        g_type_class_unref(type_);
    }

    // "commit" is the signal with which a context delivers text, so the window cannot tell this
    // from the method's own.
    static void handOver(const std::string& word) { g_signal_emit_by_name(used_, "commit", word.c_str()); }
    // Calls the toolkit's reset directly, so that atReset is not handed over: the word is lost
    // without an answer.
    static void drop() { reset_(used_); }
    static inline std::string atReset;

  private:
    GtkIMContextClass* const type_ = GTK_IM_CONTEXT_CLASS(g_type_class_ref(GTK_TYPE_IM_MULTICONTEXT));
    static inline GtkIMContext* used_ = nullptr;
    static inline decltype(GtkIMContextClass::filter_keypress) hearKey_ = nullptr;
    static inline decltype(GtkIMContextClass::reset) reset_ = nullptr;
    guint snooper_ = 0;
};

TEST_F(Desktop, EachWordOfAMethodIsWrittenOnceHoweverItComes) {
    const RemoteMethod method;
    // What is written when the user clicks.
    const auto end = [&](const char* key, const char* handedOver) {
        sketch.typed.clear();
        sketch.heard.clear();
        // This is what the method says when the click resets it. It is emptied again below, so
        // that a later reset says nothing more.
        method.atReset = handedOver;
        act(std::string("xdotool key ") + key + " mousemove 100 " + std::to_string(top + 20) + " click 1");
        // The release is the last event of the click, so the word must have been written by then.
        EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("release 100,20 1"); }));
        method.atReset.clear();
        return sketch.typed;
    };
    // The window's own "a" and the method's "aa" are the same word, handed over twice.
    EXPECT_EQ(end("a", "aa"), "a");
    EXPECT_EQ(end("a", ""), "a");
    method.handOver("a");
    // This is still the "a" of the click before; the late copy adds nothing.
    EXPECT_EQ(sketch.typed, "a") << "it came late";
    EXPECT_EQ(end("a", ""), "a");
    EXPECT_EQ(end("e", "a"), "e") << "the one before came with it";
    // The method hands over the word before along with the new one, in either order. The old one
    // has been written already, so only "e" may appear.
    for (const char* both : {"ae", "ea"}) {
        EXPECT_EQ(end("a", ""), "a");
        EXPECT_EQ(end("e", both), "e");
    }
    EXPECT_EQ(end("dead_acute", ""), "") << "an accent alone is no text";
    EXPECT_EQ(end("a BackSpace", ""), "") << "the user has dropped it";
    act("xdotool key a");
    method.drop();
    EXPECT_EQ(end("shift", ""), "") << "he has, and the method was slow";
    {
        Sketch other{100, 50};
        host::setTitle(other.window, "Other");
        host::showWindow(other.window);
        act("xdotool search --sync --onlyvisible --name '^Other$'; xdotool key a");
        sketch.typed.clear();
        // Not act(), which would run the event loop: the method has to drop its word before the
        // window hears that the keyboard has gone.
        EXPECT_EQ(system("xdotool search --name '^Other$' windowfocus"), 0);
        method.drop();
        EXPECT_TRUE(runUntil([&] { return !host::isActive(sketch.window); }));
        EXPECT_EQ(sketch.typed, "a") << "the method has, as the keyboard goes to another window";
    }
    act(turnTo("Sketch"));

    EXPECT_EQ(end("a", ""), "a");
    act("xdotool key a Left");
    // One "a" is from the click and one from this word. It was composed anew, so it must not be
    // taken for a late copy of the first.
    EXPECT_EQ(sketch.typed, "aa") << "the same word again";

    act("xdotool key e");
    // While this is false the sketch takes no text, so the "e" loses its field. It must not turn
    // up in the field that is there afterwards.
    sketch.writes = false;
    act("xdotool key Left");
    sketch.writes = true;
    method.handOver("e");
    EXPECT_EQ(sketch.typed, "aa") << "its field has gone";
}

// As X has them: each key comes back once more, from no keyboard, and the next one that Xlib is shown then
// counts as that. A word comes as a key without a place, to the view; Xlib keeps the words on a stack.
class XMethod : Method {
  public:
    XMethod() : Method("xim") {
        act("xdotool key Left");  // it is loaded now
        hearKey_ = type_->filter_keypress;
        // Keeps each key and claims to have used it, until a test hands it back. Only the event
        // that follows handBack() is treated otherwise.
        type_->filter_keypress = [](GtkIMContext* context, GdkEventKey* event) -> gboolean {
            used_ = context;
            if (std::exchange(isHandedBack_, false)) {
                // A key with a hardware code is an ordinary one that comes back, and FALSE lets
                // the window have it. Code 0 marks a word from handBack(word); the newest one is
                // taken, so two words put back before either is handled would come out in reverse.
                if (event->hardware_keycode) return FALSE;
                const std::string word = words_.back();
                words_.pop_back();
                handOver(word.c_str());
                return TRUE;
            }
            // A copy, as the toolkit's event lasts only for this call. The copy belongs to taken_
            // until handBack() removes and frees it.
            taken_.push_back(gdk_event_copy(reinterpret_cast<GdkEvent*>(event)));
            return TRUE;
        };
    }
    ~XMethod() {
        type_->filter_keypress = hearKey_;
        g_type_class_unref(type_);
    }

    // Returns the oldest key, and false when none is left, so that a loop can empty the list.
    static bool handBack() {
        if (taken_.empty()) return false;
        GdkEvent* const event = taken_.front();
        taken_.pop_front();
        // Names the logical device as its own source, so the event no longer comes from a physical
        // keyboard.
        gdk_event_set_source_device(event, gdk_event_get_device(event));
        isHandedBack_ = true;
        // GDK queues a copy, so this one still has to be freed.
        gdk_event_put(event);
        gdk_event_free(event);
        return true;
    }
    // While it has a key.
    static void handBack(const char* word) {
        // The oldest key serves as a pattern and stays in the list, which must not be empty.
        GdkEvent* const event = gdk_event_copy(taken_.front());
        gdk_event_set_source_device(event, gdk_event_get_device(event));
        GList* const inner = gdk_window_get_children(event->key.window);
        // Addresses the word to the first window inside the top one. g_set_object() also swaps the
        // references, so freeing the event later releases the right window.
        g_set_object(&event->key.window, GDK_WINDOW(inner->data));
        g_list_free(inner);
        event->key.hardware_keycode = 0;
        words_.push_back(word);
        isHandedBack_ = true;
        gdk_event_put(event);
        gdk_event_free(event);
    }
    static void handOver(const char* word) { g_signal_emit_by_name(used_, "commit", word); }

  private:
    GtkIMContextClass* const type_ = GTK_IM_CONTEXT_CLASS(g_type_class_ref(GTK_TYPE_IM_MULTICONTEXT));
    decltype(GtkIMContextClass::filter_keypress) hearKey_;
    static inline GtkIMContext* used_ = nullptr;
    static inline std::vector<std::string> words_;
    static inline std::deque<GdkEvent*> taken_;
    static inline bool isHandedBack_ = false;
};

// The second key comes while the movie works, and `meanwhile` is the rest of that work.
void typeIntoWork(Sketch& sketch, const XMethod& method, const std::string& first,
                  const std::function<void()>& meanwhile) {
    sketch.heard.clear();
    act("xdotool key " + first);
    sketch.work = [&](const host::MouseInput&) {
        sketch.work = nullptr;
        const host::WorkingWindow working(sketch.window, true);
        // Does not run the event loop, so the b is still waiting in the queue when the command has
        // ended.
        EXPECT_EQ(system("xdotool key b; sleep 0.3"), 0);
        host::isCloseAsked();
        meanwhile();
    };
    // The move sets off the work above. Afterwards the keys still held come back one by one, each
    // followed by a run of the event loop, because isHandedBack_ can announce only a single event.
    act("xdotool mousemove 120 120");
    while (method.handBack()) act("true");
}

TEST_F(Desktop, KeysOfAnXMethodKeepTheirOrderWhileAMovieWorks) {
    const XMethod method;
    typeIntoWork(sketch, method, "a", [&] {
        for (const char* word : {"v", "w"}) {
            method.handBack(word);
            host::sleepMs(300);
            // Lets the first word through before the next is put on the stack, so they keep their
            // order.
            host::isCloseAsked();
        }
    });
    // The method holds the "a" until the work is over, so the two words that come meanwhile stand
    // before it, and the b comes last.
    EXPECT_EQ(sketch.heard, (Lines{"down 7F 0000 v", "down 7F 0000 w", "down 00 0000 a", "up 00 0000 a",
                                   "down 0B 0000 b", "up 0B 0000 b"}));
}

TEST_F(Desktop, NoWordOvertakesTheKeysBeforeIt) {
    const XMethod method;
    typeIntoWork(sketch, method, "space", [&] {
        method.handBack();
        // The space has only been queued so far, while this word comes at once through the signal.
        // The space must be heard first all the same.
        method.handOver("w");
        std::erase(sketch.heard, "up 31 0000  ");  // a busy machine may find by now that it is no longer down
        EXPECT_EQ(sketch.heard, (Lines{"down 31 0000  ", "down 7F 0000 w"}));
    });
}

// As the toolkit's own fields have it. The view is blue, with a red column behind the caret.
TEST_F(Desktop, AWordThatIsBeingComposedStandsAtTheCaretAndMovesTheRestAside) {
    const Method method;
    constexpr uint32_t kBlue = 0x0000FF, kRed = 0xFF0000, kWhite = 0xFFFFFF;
    // One caret is near the upper left corner; the other ends 10 pixels above the lower edge, as
    // 170 + 20 of 200.
    for (const host::Box caret : {host::Box{10, 30, 0, 20}, host::Box{200, 170, 0, 20}}) {
        sketch.caret = caret;
        host::fill(sketch.window, {0, 0, 300, 200}, kBlue);
        host::fill(sketch.window, {caret.x + 4, caret.y, 2, caret.h}, kRed);
        // Looks along one row through the caret's line and gives the first place of that color
        // within the view, or -1. The mouse is at 100 on the screen and at x in the window, so the
        // window begins at 100 - x.
        const auto find = [&](uint32_t color) {
            for (int at = 0; at < 300; ++at)
                if (screenPixel(100 - x + at, top + caret.y + 1) == color) return at;
            return -1;
        };
        for (const char* key : {"a", "asciicircum"}) {
            act(std::string("xdotool key ") + key);
            EXPECT_TRUE(runUntil([&] { return find(kWhite) == caret.x; })) << find(kWhite);
            const int red = find(kRed);
            // The column was drawn 4 behind the caret, and the word has to push it on: for the
            // caret at 10, from 14 to somewhere between 19 and 49.
            EXPECT_TRUE(red > caret.x + 8 && red < caret.x + 40) << red;
        }
        // With the next picture the word has to follow the caret, for the first one from 10 to 2.
        // The single pixel drawn below is not in the row that is searched.
        sketch.caret.x -= 8;  // the text scrolls
        host::fill(sketch.window, {0, 0, 1, 1}, kRed);
        EXPECT_TRUE(runUntil([&] { return find(kWhite) == caret.x - 8; })) << find(kWhite);
        host::takeComposed(&sketch.typed);
        // Once the word is taken, the column is back where it was drawn. `caret` is the loop's own
        // copy, which has not scrolled.
        EXPECT_TRUE(runUntil([&] { return find(kRed) == caret.x + 4 && find(kWhite) < 0; }));
    }
}

// Games and passwords. Letters that begin something in a method stay what they are. Each press is heard, also
// one that writes nothing yet.
TEST_F(Desktop, AccentsAreComposedWithoutAMethodToo) {
    const Method method;
    act("xdotool key a Left");  // it is loaded now
    const AccentKey accentKey;
    const Lines accent = {"down 18 0000 ", "up 18 0000 "}, backspace = {"down 33 0000 ", "up 33 0000 "};
    const struct {
        const char* keys;
        Lines heard;  // behind the accent's key
    } cases[] = {
        {"e", {"down 0E 0000 \u00E9", "up 0E 0000 \u00E9"}},
        {"x", {"down 7F 0000 \u00B4", "down 07 0000 x", "up 07 0000 x"}},
        {"Left", {"down 7F 0000 \u00B4", "down 7B 0000 ", "up 7B 0000 "}},
        {"dead_acute", {"down 18 0000 \u00B4", "up 18 0000 \u00B4"}},
        {"space", {"down 31 0000 '", "up 31 0000 '"}},
        {"BackSpace", {}},  // a password keeps its last letter
    };
    for (const bool isSecret : {false, true}) {
        // Both are false for a game and true for a password.
        sketch.writes = sketch.isSecret = isSecret;
        for (const auto& c : cases) {
            Lines expected = accent;
            // The empty list marks BackSpace: a game hears its key, while a password hears nothing
            // of it.
            const bool isErased = c.heard.empty();
            const Lines& next = isErased && !isSecret ? backspace : c.heard;
            expected.insert(expected.end(), next.begin(), next.end());
            // The closing "a" has to arrive plain, which shows that no accent is left over.
            for (const char* line : {"down 00 0000 a", "up 00 0000 a"}) expected.push_back(line);
            sketch.heard.clear();
            act(std::string("xdotool key dead_acute ") + c.keys + " a");
            EXPECT_TRUE(runUntil([&] { return sketch.heard.size() >= expected.size(); }));
            EXPECT_EQ(sketch.heard, expected) << c.keys;
        }
    }
}

// As a method does that is a program of its own.
gint handBackLater(GtkWidget*, GdkEventKey* event, gpointer) {
    constexpr guint kSeen = 1u << 25, kDelayMs = 30;
    // The copy passes through here as well. Its mark lets it go on; without that it would be
    // delayed again and again.
    if (event->state & kSeen) return FALSE;
    GdkEvent* const copy = gdk_event_copy(reinterpret_cast<GdkEvent*>(event));
    copy->key.state |= kSeen;
    const auto handBack = [](gpointer data) -> gboolean {
        gdk_event_put(static_cast<GdkEvent*>(data));
        gdk_event_free(static_cast<GdkEvent*>(data));
        return G_SOURCE_REMOVE;
    };
    // The copy now belongs to the timer, whose function queues and frees it. TRUE stops the
    // original meanwhile.
    g_timeout_add(kDelayMs, handBack, copy);
    return TRUE;
}

TEST_F(Desktop, NoClickOvertakesTheKeysBeforeIt) {
    const Method method;
    sketch.writes = false;
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    const guint snooper = gtk_key_snooper_install(handBackLater, nullptr);
    // Without a delay between them, the click arrives while the keys are still held back for their
    // 30 ms.
    act("xdotool mousemove 100 " + std::to_string(top + 20) + " key --delay 0 x y click 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("release 100,20 1"); }));
    EXPECT_EQ(sketch.heard, (Lines{"down 07 0000 x", "up 07 0000 x", "down 10 0000 y", "up 10 0000 y",
                                   "press 100,20 1", "release 100,20 1"}));
    act("xdotool mousemove 15 10");
    sketch.heard.clear();
    act("xdotool key --delay 0 x click 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("opening 129"); }));
    EXPECT_EQ(sketch.heard, (Lines{"down 07 0000 x", "up 07 0000 x", "opening 129"}));
    act("xdotool key Escape mousemove 100 " + std::to_string(top + 20));
    EXPECT_TRUE(runUntil([] { return !gtk_grab_get_current(); }));

    // They may run commands, which have loops of their own.
    const auto placeOf = [&](const char* line) { return std::ranges::find(sketch.heard, line); };
    sketch.heard.clear();
    // This runs an event loop within the command, in which the waiting click could be let through
    // too early.
    sketch.command = [] { host::clipboardTypes(); };
    act("xdotool key --delay 0 ctrl+o click 1");
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("press 100,20 1"); }));
    EXPECT_LT(placeOf("chosen 1"), placeOf("press 100,20 1"));
    EXPECT_LT(placeOf("press 100,20 1"), placeOf("release 100,20 1")) << testing::PrintToString(sketch.heard);

    sketch.heard.clear();
    sketch.command = [&] {
        std::vector<host::Field> fields = {{.value = "Which movie?"}};
        EXPECT_EQ(host::runForm(sketch.window, "Form", fields, {"OK"}), 0);
    };
    // The form keeps this thread busy until it is answered, so the user needs another one. Return
    // closes the form, and only then can the click be heard.
    std::thread user([] {
        EXPECT_EQ(system("xdotool key --delay 0 ctrl+o click 1"), 0);
        answer("Form", "key Return");
    });
    EXPECT_TRUE(runUntil([&] { return sketch.hasHeard("press 100,20 1"); }));
    user.join();
    EXPECT_LT(placeOf("chosen 1"), placeOf("press 100,20 1"));
    gtk_key_snooper_remove(snooper);
    G_GNUC_END_IGNORE_DEPRECATIONS
}

}  // namespace
