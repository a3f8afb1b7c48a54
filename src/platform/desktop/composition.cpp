#include "platform/desktop/composition.h"

#include <utility>

namespace host {

void Composition::changed(const std::string& word, bool isAccent) {
    if (state_ == State::kEnding) {
        if (!word.empty()) word_ = word;  // the last key is answered only now
    } else if (!word.empty()) {
        if (!isShown()) state_ = isAccent ? State::kAccent : State::kShown;
        if (state_ == State::kGiven) state_ = State::kShown;
        word_ = word;
    } else if (state_ != State::kEnded) {
        state_ = state_ == State::kShown ? State::kDropped : State::kNone;
    }
}

void Composition::forget() {
    if (state_ != State::kEnded) state_ = State::kNone;
}

void Composition::textCame() {
    if (state_ == State::kShown) state_ = State::kGiven;
    if (isDropped()) state_ = State::kNone;
}

// What the method makes of later keys comes behind the word.
void Composition::dropLate(std::string& text) {
    if (state_ != State::kEnded || !text.starts_with(word_)) return;
    text.erase(0, word_.size());
    state_ = State::kNone;
    owed_.clear();
}

std::string Composition::handedOver(std::string text) {
    textCame();
    dropLate(text);
    return text;
}

ComposedKey Composition::keyAnswered(MethodAnswer answer, const std::string& ownText, bool isPress) {
    if (answer.text != ownText) dropLate(answer.text);
    if (answer.isTaken) {
        // Nothing: it is part of a word, or the method will hand the same event back later.
        const bool isNothing = answer.text.empty();
        return {.text = std::move(answer.text), .isTaken = isNothing};
    }
    if (isPress && state_ == State::kEnded) state_ = State::kNone;
    return {.before = std::move(answer.text), .text = ownText};
}

std::string Composition::end(const std::function<std::string()>& ask) {
    if (isDropped()) {
        state_ = State::kEnded;
        return word_;
    }
    if (!isShown()) return {};
    const bool isAccent = state_ == State::kAccent;
    state_ = State::kEnding;
    std::string answer = ask();
    state_ = State::kEnded;
    // Through XIM the answers to several questions may come together, or beside that to an earlier one.
    if (!owed_.empty() && (answer == owed_ || answer == owed_ + word_)) answer.erase(0, owed_.size());
    if (answer == word_ + word_ || answer == word_ + owed_) answer = word_;
    if (answer.empty()) {
        owed_ = word_;
        return isAccent ? "" : word_;
    }
    owed_.clear();
    return word_ = answer;
}

}  // namespace host
