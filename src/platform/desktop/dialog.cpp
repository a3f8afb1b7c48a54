/*
 * Shows modal forms and file choosers, and holds the caller in a nested event loop until there is
 * an answer. runForm builds a widget for each field, runs the dialog and writes the values back
 * into the same fields. runFileDialog runs a chooser, and opens it again when a file to be opened
 * does not exist, after telling so through runForm. Both enter their dialog in openDialogs while
 * it runs; cancelDialogs uses that list to answer from within the nested loop, so that the waiting
 * callers return as if the user had cancelled.
 */
#include "platform/host/dialog.h"

#include <algorithm>
#include <cassert>
#include <filesystem>

#include "foundation/strings/abbreviate.h"
#include "memory/script_thread.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

namespace host {
namespace {

struct Shown {
    GObject* dialog;
    Window* window;  // that it belongs to, or null
    AskedBy askedBy;
};
// The innermost dialog is last. The pointers hold no reference, so an entry must go before its
// dialog's memory does.
std::vector<Shown> openDialogs;

const char* entryText(GtkWidget* widget) {
    return gtk_entry_get_text(GTK_ENTRY(widget));
}

// The widgets of a form, one for each field.
struct Form {
    GtkDialog* dialog;
    std::vector<Field>& fields;
    std::vector<GtkWidget*> widgets;
    int defaultButton;

    // The default button can be pressed only while no required entry is empty. It looks at all
    // fields anew on each call, so widgets must already be complete.
    void enableDefault() {
        bool complete = true;
        for (size_t i = 0; i < fields.size(); ++i)
            if (fields[i].kind == Field::kRequired && !*entryText(widgets[i])) complete = false;
        gtk_dialog_set_response_sensitive(dialog, defaultButton, complete);
    }

    // Reads the widgets, so it has to run before the dialog is destroyed. Texts and other fields
    // without an entry or a toggle keep what they had.
    void takeValues() {
        for (size_t i = 0; i < fields.size(); ++i) {
            if (GTK_IS_ENTRY(widgets[i])) fields[i].value = entryText(widgets[i]);
            if (GTK_IS_TOGGLE_BUTTON(widgets[i]))
                fields[i].on = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(widgets[i]));
        }
    }
};

constexpr int kLineLength = 60;  // letters

GtkWidget* makeText(const std::string& text) {
    GtkWidget* label = gtk_label_new(validText(text).c_str());
    gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
    gtk_label_set_line_wrap_mode(GTK_LABEL(label), PANGO_WRAP_WORD_CHAR);
    gtk_label_set_max_width_chars(GTK_LABEL(label), kLineLength);
    gtk_label_set_xalign(GTK_LABEL(label), 0);
    return label;
}

// The whole text shows when the mouse rests on it.
GtkWidget* makeAddress(const std::string& address) {
    const std::string text = validText(address);
    // Made empty at first, so that the layout below measures with the label's own font.
    GtkWidget* label = makeText("");
    PangoLayout* layout = gtk_widget_create_pango_layout(label, nullptr);
    const TextMeasurer measure = [layout](const std::string& part) {
        int width = 0;
        pango_layout_set_text(layout, part.data(), int(part.size()));
        pango_layout_get_pixel_size(layout, &width, nullptr);
        return width;
    };
    // As wide as the texts around it, and never wider than the screen.
    const int usual = measure(std::string(kLineLength, '0'));
    const int width = std::min(usual, screenBox(nullptr).w * 3 / 4);
    // The limit in letters that fits the width in pixels, rounded up: with usual at 600 and width
    // at 455, 45.5 letters become 46.
    gtk_label_set_max_width_chars(GTK_LABEL(label), (kLineLength * width + usual - 1) / usual);
    const size_t name = text.rfind('/');
    // Without a slash it is taken for a host, and loses its beginning rather than its middle, as
    // the end of a host name tells the most.
    const bool isHost = name == text.npos;
    std::string shown = isHost ? abbreviateText(measure, text, '.', width, Abbreviation::kStart)
                               : abbreviateText(measure, text, '/', width, Abbreviation::kMiddle);
    // A file is known by its name: one that is too long for a line goes on below.
    constexpr int kMostLines = 3;
    // The name is compared with its slash, so a name that was itself cut is noticed even if its
    // last letters still show.
    if (!isHost && !shown.ends_with(text.substr(name)))
        shown = abbreviateText(measure, text, '/', kMostLines * width, Abbreviation::kMiddle);
    g_object_unref(layout);
    gtk_label_set_text(GTK_LABEL(label), shown.c_str());
    if (shown != text) gtk_widget_set_tooltip_text(label, text.c_str());
    return label;
}

GtkWidget* makeLongText(const std::string& text) {
    const std::string valid = validText(text);
    GtkWidget* scrolled = gtk_scrolled_window_new(nullptr, nullptr);
    GtkWidget* view = gtk_text_view_new();
    gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), valid.data(), int(valid.size()));
    gtk_text_view_set_editable(GTK_TEXT_VIEW(view), FALSE);
    gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(view), GTK_WRAP_WORD_CHAR);
    gtk_container_add(GTK_CONTAINER(scrolled), view);
    constexpr int kWidth = 480, kHeight = 200;  // at least
    gtk_widget_set_size_request(scrolled, kWidth, kHeight);
    gtk_widget_set_vexpand(scrolled, TRUE);
    return scrolled;
}

GtkWidget* makeInput(const std::string& value) {
    GtkWidget* entry = gtk_entry_new();
    gtk_entry_set_text(GTK_ENTRY(entry), validText(value).c_str());
    gtk_entry_set_width_chars(GTK_ENTRY(entry), 40);
    // Enter in the entry presses the default button, which enableDefault keeps off while a
    // required field is empty.
    gtk_entry_set_activates_default(GTK_ENTRY(entry), TRUE);
    return entry;
}

// `neighbour` is the radio button just above, if there is one.
GtkWidget* makeWidget(const Field& field, GtkWidget* neighbour) {
    switch (field.kind) {
        case Field::kText:
            return makeText(field.value);
        case Field::kLongText:
            return makeLongText(field.value);
        case Field::kAddress:
            return makeAddress(field.value);
        case Field::kInput:
        case Field::kRequired:
            return makeInput(field.value);
        case Field::kCheck:
            return gtk_check_button_new_with_label(field.label.c_str());
        case Field::kRadio:
            return gtk_radio_button_new_with_label_from_widget(
                neighbour ? GTK_RADIO_BUTTON(neighbour) : nullptr, field.label.c_str());
    }
    return nullptr;
}

// A file name pattern that ignores case: ".zmv" becomes "*.[zZ][mM][vV]".
std::string patternFor(const std::string& ending) {
    // Not "*.*", which would hide files that have no dot in their names.
    if (ending == ".*") return "*";
    std::string pattern = "*";
    for (char c : ending) {
        if (g_ascii_isalpha(c))
            pattern += {'[', g_ascii_tolower(c), g_ascii_toupper(c), ']'};
        else if (strchr("*?[\\", c))
            pattern += {'\\', c};
        else
            pattern += c;
    }
    return pattern;
}

}  // namespace

// The newest dialog alone decides what watchQuestions is told: a message with askedBy kUser over a
// movie's question gives false, until the destructor looks again at the one below.
OpenDialog::OpenDialog(gpointer dialog, Window* window, AskedBy askedBy) {
    openDialogs.push_back({G_OBJECT(dialog), window, askedBy});
    watchQuestions(askedBy == AskedBy::kMovie);
}
OpenDialog::~OpenDialog() {
    // Takes off the last entry without looking whose it is. That holds because these objects live
    // in the scopes of nested runs, and so end in the reverse order of their beginning.
    openDialogs.pop_back();
    watchQuestions(!openDialogs.empty() && openDialogs.back().askedBy == AskedBy::kMovie);
    for (Window* window : openWindows()) watchKeyboard(window);
    gdk_display_flush(gdk_display_get_default());  // the event loop may not come for a while
}

// Null stands for the active window, and stays null if none is active; the dialog then has no
// parent.
Window* ownerOf(Window* window) {
    for (Window* open : openWindows())
        if (!window && open->focus.isActive) window = open;
    // The desktop would lay a window that comes after its dialog over it.
    if (window && !gtk_widget_get_visible(window->frame)) showWindow(window);
    return window;
}

GtkWindow* parentOf(Window* window) {
    return window ? GTK_WINDOW(window->frame) : nullptr;
}

// Null cancels the dialogs of all windows. A form is a GtkDialog and a chooser a GtkNativeDialog;
// they have no dialog class in common, but both have a "response" signal, so it is emitted by
// name. It only makes the nested loop end: entries leave the list later, when the runs return, not
// during this loop.
void cancelDialogs(Window* of) {
    for (const Shown& shown : openDialogs)
        if (!of || shown.window == of) g_signal_emit_by_name(shown.dialog, "response", GTK_RESPONSE_CANCEL);
    // A file dialog waits for the answer to its own question, as whether to replace a file.
    GList* windows = gtk_window_list_toplevels();
    for (GList* item = windows; item; item = item->next) {
        if (!GTK_IS_MESSAGE_DIALOG(item->data)) continue;
        // Climbs from the message through its parents. It stops at the frame of the window, or at
        // null, which equals parentOf(of) when all are meant.
        GtkWindow* owner = GTK_WINDOW(item->data);
        while (owner && owner != parentOf(of)) owner = gtk_window_get_transient_for(owner);
        if (owner == parentOf(of)) gtk_dialog_response(GTK_DIALOG(item->data), GTK_RESPONSE_CANCEL);
    }
    g_list_free(windows);
}

// Answers the index of the pressed button, or -1 if the form was closed, cancelled or never shown.
// The fields take the widgets' values even when it was cancelled, so a caller has to look at the
// answer first.
int runForm(Window* window, const char* title, std::vector<Field>& fields,
            const std::vector<std::string>& buttons, AskedBy askedBy) {
    assert(script_thread::isCurrent());
    if (isQuitting()) return -1;
    GtkWidget* dialog = gtk_dialog_new();
    gtk_window_set_title(GTK_WINDOW(dialog), title);
    gtk_window_set_transient_for(GTK_WINDOW(dialog), parentOf(ownerOf(window)));
    gtk_window_set_modal(GTK_WINDOW(dialog), TRUE);
    for (size_t i = 0; i < buttons.size(); ++i)
        gtk_dialog_add_button(GTK_DIALOG(dialog), buttons[i].c_str(), int(i));
    // The last button is the default one: 1 for two buttons. The signal handlers below keep the
    // address of this form, so it has to outlive the widgets.
    Form form = {GTK_DIALOG(dialog), fields, {}, int(buttons.size()) - 1};
    gtk_dialog_set_default_response(form.dialog, form.defaultButton);

    GtkWidget* grid = gtk_grid_new();
    gtk_grid_set_row_spacing(GTK_GRID(grid), 8);
    gtk_grid_set_column_spacing(GTK_GRID(grid), 12);
    gtk_container_set_border_width(GTK_CONTAINER(grid), 12);
    gtk_box_pack_start(GTK_BOX(gtk_dialog_get_content_area(form.dialog)), grid, TRUE, TRUE, 0);
    for (size_t i = 0; i < fields.size(); ++i) {
        // Radio fields in direct succession make one group; a field of another kind between them
        // begins a new one.
        const bool joined = i > 0 && fields[i].kind == Field::kRadio && fields[i - 1].kind == Field::kRadio;
        GtkWidget* widget = makeWidget(fields[i], joined ? form.widgets[i - 1] : nullptr);
        if (GTK_IS_TOGGLE_BUTTON(widget) && fields[i].on)
            gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(widget), TRUE);
        gtk_widget_set_hexpand(widget, TRUE);
        const bool labelled = !fields[i].label.empty() && !GTK_IS_TOGGLE_BUTTON(widget);
        if (labelled) gtk_grid_attach(GTK_GRID(grid), makeText(fields[i].label), 0, int(i), 1, 1);
        // Without a label the widget starts in column 0 and spans 2; with one it starts in column
        // 1 and spans 1. Toggles bring their label themselves.
        gtk_grid_attach(GTK_GRID(grid), widget, labelled, int(i), 2 - labelled, 1);
        form.widgets.push_back(widget);
    }
    // Connected only now that each field has its widget: enableDefault goes through both lists by
    // the same index. The call after the loop covers the values the entries began with.
    for (GtkWidget* widget : form.widgets)
        if (GTK_IS_ENTRY(widget))
            g_signal_connect_swapped(widget, "changed", G_CALLBACK(+[](Form* f) { f->enableDefault(); }),
                                     &form);
    form.enableDefault();
    const bool grows = std::ranges::any_of(fields, [](const Field& f) { return f.kind == Field::kLongText; });
    gtk_window_set_resizable(GTK_WINDOW(dialog), grows);
    gtk_widget_show_all(dialog);

    const bool isQuestion = buttons.size() > 1;  // else there is nothing to accept by mistake
    OpenDialog open(dialog, window, isQuestion ? askedBy : AskedBy::kUser);
    const int answer = gtk_dialog_run(form.dialog);
    form.takeValues();
    gtk_widget_destroy(dialog);
    // The toolkit's own responses are negative, as GTK_RESPONSE_CANCEL and the one for a closed
    // window; all become -1, while button indices pass unchanged.
    return std::max(answer, -1);
}

static std::vector<std::string> chosenPaths(GtkFileChooser* chooser) {
    std::vector<std::string> paths;
    GSList* const names = gtk_file_chooser_get_filenames(chooser);
    for (GSList* name = names; name; name = name->next) paths.push_back(static_cast<char*>(name->data));
    // Both the list and the names in it belong to the caller, and the names have been copied by
    // now.
    g_slist_free_full(names, g_free);
    return paths;
}

// The toolkit lets the user type any name.
static bool isThere(const std::string& path) {
    return g_file_test(path.c_str(), G_FILE_TEST_EXISTS);
}

static void tellMissing(Window* window, const std::string& title, const std::string& path) {
    std::vector<Field> fields = {{.value = "There is no such file:"},
                                 {.kind = Field::kAddress, .value = path}};
    // With a single button, runForm counts this as asked by the user, whoever asked for the file
    // dialog.
    runForm(window, title.c_str(), fields, {"OK"});
}

std::vector<std::string> runFileDialog(Window* window, const FileDialog& dialog) {
    assert(script_thread::isCurrent());
    // Indexed by dialog.kind, so the order must be that of the kinds. Opening one file and opening
    // many share an action and differ only in the multiple selection set below.
    constexpr GtkFileChooserAction kActions[] = {GTK_FILE_CHOOSER_ACTION_OPEN, GTK_FILE_CHOOSER_ACTION_OPEN,
                                                 GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER,
                                                 GTK_FILE_CHOOSER_ACTION_SAVE};
    if (isQuitting()) return {};
    window = ownerOf(window);
    GtkFileChooserNative* native =
        gtk_file_chooser_native_new(dialog.title.c_str(), parentOf(window), kActions[dialog.kind],
                                    dialog.button.empty() ? nullptr : dialog.button.c_str(), nullptr);
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(native);
    gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(native), TRUE);
    gtk_file_chooser_set_select_multiple(chooser, dialog.kind == FileDialog::kOpenMany);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
    if (!dialog.folder.empty()) gtk_file_chooser_set_current_folder(chooser, dialog.folder.c_str());
    if (dialog.kind == FileDialog::kSave) gtk_file_chooser_set_current_name(chooser, dialog.name.c_str());
    for (const Filter& f : dialog.filters) {
        GtkFileFilter* filter = gtk_file_filter_new();
        gtk_file_filter_set_name(filter, f.text.c_str());
        for (const std::string& ending : f.endings)
            gtk_file_filter_add_pattern(filter, patternFor(ending).c_str());
        gtk_file_chooser_add_filter(chooser, filter);
    }

    std::vector<std::string> paths;
    // Only the first pass counts as asked by whoever called; a further one follows from what the
    // user chose.
    for (AskedBy askedBy = dialog.askedBy;; askedBy = AskedBy::kUser) {  // who has named a missing file
        // Lives for the whole pass, so the message about a missing file is entered above it and
        // leaves the list before it.
        const OpenDialog open(native, window, askedBy);
        if (gtk_native_dialog_run(GTK_NATIVE_DIALOG(native)) != GTK_RESPONSE_ACCEPT) break;
        paths = chosenPaths(chooser);
        const auto missing = std::ranges::find_if_not(paths, isThere);
        // A file to be saved need not exist yet. Otherwise one missing file among several is
        // enough to ask again for all.
        if (dialog.kind == FileDialog::kSave || missing == paths.end()) break;
        tellMissing(window, dialog.title, *missing);
        // It would open anew where it was first.
        gtk_file_chooser_set_current_folder(chooser, std::filesystem::path(*missing).parent_path().c_str());
        // Otherwise cancelling the next pass would return the choice that was just refused.
        paths.clear();
        // The window may have closed while the message was up. Its pointer is only compared with
        // the open ones here, not followed.
        if (isQuitting() || (window && std::ranges::count(openWindows(), window) == 0)) break;
    }
    g_object_unref(native);
    return paths;
}

}  // namespace host
