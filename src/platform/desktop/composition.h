#pragma once

#include <cstdint>
#include <functional>
#include <string>

// The word that an input method composes. It is to be written once, however it comes: a method hands it over
// when it is asked to, later, twice, together with the word before, or not at all, and never says which word
// it means. So texts are compared, until another word has shown itself.
namespace host {

// What a method has made of a key.
struct MethodAnswer {
    std::string text = {};  // that it has handed over with it
    bool isTaken = false;   // the key does nothing else
};

// What a key's event means together with those before it.
struct ComposedKey {
    std::string before = {};  // has ended with this key, which then does its own work
    std::string text = {};
    bool isTaken = false;  // the player hears nothing of it now
};

class Composition {
  public:
    // The method composes this now; empty: no word. `isAccent`: an accent's key was the last one.
    void changed(const std::string& word, bool isAccent);
    void forget();    // what it composes has no field, or was deleted by the user
    void textCame();  // from the method: the word may go now, or has gone for it

    // The others answer what is to be written.
    std::string handedOver(std::string text);  // without being asked
    ComposedKey keyAnswered(MethodAnswer answer, const std::string& ownText, bool isPress);
    // `ask` makes the method end the word, and answers what it hands over.
    std::string end(const std::function<std::string()>& ask);

    bool isShown() const {
        return state_ == State::kAccent || state_ == State::kShown || state_ == State::kGiven;
    }
    bool isEnding() const { return state_ == State::kEnding; }  // `ask` runs
    // The word has gone, and nobody has handed it over. Unless the keyboard has left with it, the user has
    // deleted it: then somebody must say so soon.
    bool isDropped() const { return state_ == State::kDropped; }

  private:
    enum class State : uint8_t {
        kNone,
        kAccent,   // shows, but is no text yet: an accent's key has begun it
        kShown,    // shows
        kGiven,    // shows, and a text has come since
        kDropped,  // was taken away
        kEnding,   // is being asked for
        kEnded,    // is written, and may come late or once more
    };

    void dropLate(std::string& text);

    State state_ = State::kNone;
    std::string word_;
    std::string owed_;  // ended without an answer: it may come with that to a later one
};

}  // namespace host
