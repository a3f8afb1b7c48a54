#pragma once

#include <string>
#include <vector>

#include "platform/host/window.h"

// Dialogs. Main thread only. They run the event loop until the user answers, so timers go on firing; the
// window they are called for (null: the one that the user works in) takes no input meanwhile. `quit` cancels
// an open dialog. So does the end of the window it is called for, but not where that is null.
namespace host {

// A movie may bring up a question under the user's fingers: it takes no key and no click before there was
// time to see it. One that the user has asked for takes them at once.
enum class AskedBy { kMovie, kUser };

struct Field {
    enum Kind {
        kText,
        kLongText,  // read-only, scrolls and grows with the dialog
        kAddress,   // a path, an address or a host's name: one line, shortened where it is too long
        kInput,
        kRequired,  // an input; while it is empty the default button is off
        kCheck,
        kRadio  // neighbouring ones exclude each other
    } kind = kText;
    std::string label = {},
                value = {};  // texts show `value`; inputs have both; kCheck and kRadio show `label`
    bool on = false;
};

// The index of the button that was pressed, -1 when the dialog was closed. The last button is the default one
// (Return). `fields` come back filled in, whatever the answer.
int runForm(Window* window, const char* title, std::vector<Field>& fields,
            const std::vector<std::string>& buttons, AskedBy askedBy = AskedBy::kMovie);

struct Filter {
    std::string text;
    std::vector<std::string> endings;  // ".jpg", compared without case; ".*" is every file
};

struct FileDialog {
    enum Kind {
        kOpenOne,
        kOpenMany,
        kFolder,
        kSave
    } kind = kOpenOne;                    // kSave asks before it replaces a file
    std::string title = {}, button = {};  // an empty button text: the desktop's own
    std::string folder = {}, name = {};   // where it starts; the proposed name for Save
    std::vector<Filter> filters = {};
    AskedBy askedBy = AskedBy::kMovie;
};

std::vector<std::string> runFileDialog(Window* window, const FileDialog& dialog);  // empty when cancelled

}  // namespace host
