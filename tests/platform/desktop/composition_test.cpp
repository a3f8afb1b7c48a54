/*
 * Tests host::Composition by itself, without a window or a toolkit. Each case is a line of steps
 * that plays an input method and its user, and writtenIn feeds them in order to a new Composition
 * and joins what it gives out to be written. The table pairs such lines with the text that has to
 * result.
 */
#include "platform/desktop/composition.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <utility>

namespace {

// Plays a method and its user, who ends a word with a click. Answers what is written.
std::string writtenIn(const std::string& steps) {
    host::Composition composition;
    std::string written, shownLate;
    std::istringstream all(steps);
    // Blanks separate the steps, so the text of a step cannot contain one.
    for (std::string step; all >> step;) {
        const size_t sign = step.find('=');
        const std::string verb = step.substr(0, sign);
        // A step without "=" has an empty text: a plain "click" is a method that answers nothing
        // when it is asked.
        const std::string text = sign == std::string::npos ? "" : step.substr(sign + 1);
        if (verb == "shows" || verb == "hides") {
            composition.changed(text, false);
        } else if (verb == "accent") {
            composition.changed(text, true);
        } else if (verb == "forget") {
            composition.forget();
        } else if (verb == "gives") {
            written += composition.handedOver(text);
        } else if (verb == "taken" || verb == "letter" || verb == "blank") {  // a key's own call answers
            // For "letter" the key itself would write the same text, otherwise a blank. Only
            // "blank" is a key that the method leaves alone: "shows=한 hides blank=한" has to give
            // the word and then the blank.
            const std::string ownText = verb == "letter" ? text : " ";
            if (!text.empty()) composition.textCame();
            const host::ComposedKey key = composition.keyAnswered({text, verb != "blank"}, ownText, true);
            written += key.before + key.text;
        } else if (verb == "owes") {
            // Kept until the click, so that the method shows its last change only while it is
            // being asked to finish.
            shownLate = text;
        } else if (verb == "click") {
            written += composition.end([&] {
                // Without an "owes" before it, this hides the word before the method answers. The
                // exchange makes what is owed count for one click only.
                composition.changed(std::exchange(shownLate, {}), false);
                return text;
            });
        } else {
            // A misspelt step fails the test instead of being passed over.
            ADD_FAILURE() << verb;
        }
    }
    return written;
}

TEST(Composition, EachWordIsWrittenOnceHoweverItsMethodHandsItOver) {
    // For example, "shows=한 click gives=한글" writes 한 at the click, so only 글 may be added when the
    // method delivers both later. "shows=네 click shows=한 click=한네" has to give 네한, in the order of
    // typing and not of the answer.
    const struct {
        const char *method, *steps, *written;
    } cases[] = {
        {"gives it when the keyboard goes", "shows=하 shows=한 click=한", "한"},
        {"gives it with the next syllable", "shows=한 gives=한 shows=그 click=그", "한그"},
        {"hides it first", "shows=한 hides gives=한 click", "한"},
        {"converts it", "shows=かな shows=仮名 gives=仮名 hides click", "仮名"},
        {"gives it with a key that it leaves alone", "shows=한 hides blank=한 click", "한 "},
        {"drops it, as Backspace asks", "shows=ㅎ hides forget click", ""},
        {"shows an accent alone, which is no text", "accent=´ click", ""},
        {"says that it is", "accent=´ click=´", "´"},

        {"does not give it when it is asked", "shows=한 click", "한"},
        {"is busy, and gives it late", "shows=한 click hides gives=한", "한"},
        {"gives it with what was typed since", "shows=한 click gives=한글", "한글"},
        {"gives it with its answer to a later key", "shows=한 click taken=한", "한"},
        {"makes the same of keys after a blank", "shows=한 click blank gives=한", "한 한"},
        {"gives ordinary letters, too", "shows=a click letter=a", "aa"},
        {"makes the same of the next keys", "shows=네 click=네 shows=네 gives=네 hides", "네네"},

        {"hears first of another window", "shows=하 shows=한 hides click", "한"},
        {"does, and gives it late", "shows=한 hides click gives=한", "한"},
        {"does, and gives it at once", "shows=한 hides gives=한 click", "한"},

        {"XIM: answers twice", "shows=한 click=한한", "한"},
        {"XIM: answers twice, once too late", "shows=하 click=한 gives=한", "한"},
        {"XIM: answers with the word before", "shows=네 click shows=한 click=네", "네한"},
        {"XIM: with both", "shows=네 click shows=한 click=네한", "네한"},
        {"XIM: with both, last one first", "shows=네 click shows=한 click=한네", "네한"},
        {"XIM: answers the last key only then", "shows=하 owes=한 click gives=한", "한"},

        {"composes what has lost its field", "shows=한 forget click", ""},
        {"does, after a click", "shows=한 click forget gives=한", "한"},
    };
    // A new Composition for each line keeps a late word of one case out of the next.
    for (const auto& c : cases) EXPECT_EQ(writtenIn(c.steps), c.written) << c.method;
}

}  // namespace
