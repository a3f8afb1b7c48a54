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
    for (std::string step; all >> step;) {
        const size_t sign = step.find('=');
        const std::string verb = step.substr(0, sign);
        const std::string text = sign == std::string::npos ? "" : step.substr(sign + 1);
        if (verb == "key") {
            composition.goesOn();
        } else if (verb == "shows" || verb == "hides") {
            composition.changed(text, false);
        } else if (verb == "accent") {
            composition.goesOn();
            composition.changed(text, true);
        } else if (verb == "homeless") {
            composition.forget();
        } else if (verb == "gives") {
            written += composition.handedOver(text);
        } else if (verb == "taken" || verb == "letter" || verb == "blank") {  // a key's own call answers
            const std::string ownText = verb == "letter" ? text : " ";
            const host::ComposedKey key = composition.keyAnswered({text, verb != "blank"}, ownText, true);
            written += key.before + key.text;
        } else if (verb == "owes") {
            shownLate = text;
        } else if (verb == "click") {
            written += composition.end([&] {
                composition.changed(std::exchange(shownLate, {}), false);
                return text;
            });
        } else {
            ADD_FAILURE() << verb;
        }
    }
    return written;
}

TEST(Composition, EachWordIsWrittenOnceHoweverItsMethodHandsItOver) {
    const struct {
        const char *method, *steps, *written;
    } cases[] = {
        {"gives it when the keyboard goes", "key shows=하 key shows=한 click=한", "한"},
        {"gives it with the next syllable", "key shows=한 key gives=한 shows=그 click=그", "한그"},
        {"hides it first", "key shows=한 key hides gives=한 click", "한"},
        {"converts it", "key shows=かな key shows=仮名 key gives=仮名 hides click", "仮名"},
        {"gives it with a key that it leaves alone", "key shows=한 key hides blank=한 click", "한 "},
        {"drops it, as Backspace asks", "key shows=ㅎ key hides click", ""},
        {"shows an accent alone, which is no text", "accent=´ click", ""},
        {"says that it is", "accent=´ click=´", "´"},

        {"does not give it when it is asked", "key shows=한 click", "한"},
        {"is busy, and gives it late", "key shows=한 click hides gives=한", "한"},
        {"gives it with what was typed since", "key shows=한 click key gives=한글", "한글"},
        {"gives it with its answer to a later key", "key shows=한 click key taken=한", "한"},
        {"makes the same of keys after a blank", "key shows=한 click blank gives=한", "한 한"},
        {"gives ordinary letters, too", "key shows=a click letter=a", "aa"},
        {"makes the same of the next keys", "key shows=네 click=네 key shows=네 key gives=네 hides", "네네"},

        {"hears first of another window", "key shows=하 key shows=한 hides click", "한"},
        {"does, and gives it late", "key shows=한 hides click gives=한", "한"},
        {"does, and gives it at once", "key shows=한 hides gives=한 click", "한"},

        {"XIM: answers twice", "key shows=한 click=한한", "한"},
        {"XIM: answers twice, once too late", "key shows=하 click=한 gives=한", "한"},
        {"XIM: answers with the word before", "key shows=네 click key shows=한 click=네", "네한"},
        {"XIM: with both", "key shows=네 click key shows=한 click=네한", "네한"},
        {"XIM: with both, last one first", "key shows=네 click key shows=한 click=한네", "네한"},
        {"XIM: answers the last key only then", "key shows=하 key owes=한 click gives=한", "한"},

        {"composes what has lost its field", "key shows=한 homeless click", ""},
        {"does, after a click", "key shows=한 click homeless gives=한", "한"},
    };
    for (const auto& c : cases) EXPECT_EQ(writtenIn(c.steps), c.written) << c.method;
}

}  // namespace
