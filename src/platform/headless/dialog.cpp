/*
 * Plays the user in front of a dialog. A test leaves one answer with `answer`; the next dialog
 * writes its text into a list, takes the answer out and returns at once. Taking leaves a default
 * answer behind, whose button of -1 means cancelled, so an answer serves one dialog only.
 * `noteShown` and `takeAnswer` let other parts of this layer use the same list and the same
 * answer.
 */
#include "platform/host/dialog.h"

#include <cassert>
#include <utility>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace host {
namespace {

Answer next;
std::vector<std::string> texts;
std::string latestFolder;

void show(const std::string& title, const std::vector<Field>& fields,
          const std::vector<std::string>& buttons) {
    std::string text = title;
    for (const Field& field : fields)
        text += "\n" + field.label + (field.label.empty() || field.value.empty() ? "" : ": ") + field.value;
    for (const std::string& button : buttons) text += "\n[" + button + "]";
    noteShown(text);
}

// Types the values in; false when a required input stays empty.
bool fillIn(std::vector<Field>& fields, const std::vector<std::string>& values) {
    bool complete = true;
    size_t used = 0;
    for (Field& field : fields) {
        // Such a field uses up no value: for a text field, a plain input and a check box, the
        // values {"a", "1"} fill the last two.
        if (field.kind <= Field::kAddress) continue;  // it only tells something
        // With too few values the remaining inputs keep what they held, which may still satisfy a
        // required one.
        if (used < values.size()) {
            const std::string& value = values[used++];
            if (field.kind == Field::kCheck || field.kind == Field::kRadio)
                field.on = value == "1";
            else
                field.value = value;
        }
        if (field.kind == Field::kRequired && field.value.empty()) complete = false;
    }
    return complete;
}

}  // namespace

void answer(int button, const std::vector<std::string>& values) {
    next = {button, values};
}

Answer takeAnswer() {
    return std::exchange(next, {});
}

void noteShown(std::string text) {
    texts.push_back(std::move(text));
}

std::vector<std::string> shown() {
    return std::exchange(texts, {});
}

std::string shownFolder() {
    return latestFolder;
}

int runForm(Window*, const char* title, std::vector<Field>& fields, const std::vector<std::string>& buttons,
            AskedBy) {
    assert(script_thread::isCurrent());
    show(title, fields, buttons);
    const Answer answer = takeAnswer();
    // The fields are filled before the button is looked at, so they change even when the form is
    // cancelled.
    const bool complete = fillIn(fields, answer.values);
    if (answer.button < 0 || answer.button >= int(buttons.size())) return -1;
    // The last button is the default one, and only it insists on the required inputs. With two
    // buttons and one such input empty, button 1 gives -1, but button 0 still gives 0.
    const bool isDefault = answer.button == int(buttons.size()) - 1;
    return isDefault && !complete ? -1 : answer.button;
}

std::vector<std::string> runFileDialog(Window*, const FileDialog& dialog) {
    assert(script_thread::isCurrent());
    show(dialog.name.empty() ? dialog.title : dialog.title + "\n" + dialog.name, {}, {});
    latestFolder = dialog.folder;
    const Answer answer = takeAnswer();
    return answer.button < 0 ? std::vector<std::string>() : answer.values;
}

}  // namespace host
