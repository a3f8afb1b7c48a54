/*
 * Offers the player's data to other programs through GTK's clipboard, and reads what they offer.
 * While this program owns the clipboard, its types and source stay in one shared offer: GTK
 * fetches data from it on request, and reads of our own content are answered from it directly.
 * When the offer is empty, reads go to GTK and wait in a nested loop for the owner's answer. The
 * public functions belong to the script thread.
 */
#include "platform/host/clipboard.h"

#include <gtk/gtk.h>
#include <cassert>

#include "memory/script_thread.h"
#include "platform/desktop/loop_control.h"
#include "platform/host/loop.h"
#include "platform/linux/clipboard_offer.h"

namespace host {
namespace {

constexpr char kText[] = "text/plain";

// GTK calls lose for the previous content while new content is being set or cleared; this flag
// keeps that from emptying the offer, which offerClipboard replaces itself.
bool offering = false;  // a call of offerClipboard is under way

ClipboardOffer& offer() {
    static ClipboardOffer content;
    return content;
}

GtkClipboard* clipboard() {
    return gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
}

void replaceOffer(const std::vector<std::string>& types, ClipboardSource* source) {
    static Timer* timer = nullptr;
    // The replacement comes first in the condition, so it happens even when a timer is already
    // pending; that timer then serves this change too.
    if (!offer().replace(types, source) || timer) return;
    timer = startTimer(
        0, 1000,
        [](void*) {
            // One call is enough. The timer is forgotten before the losers hear of it, so that an
            // offer made in answer can start another.
            stopTimer(timer);
            timer = nullptr;
            offer().tellLosers();
        },
        nullptr);
}

void provide(GtkClipboard*, GtkSelectionData* out, guint type, gpointer) {
    std::string data;
    // An index beyond the current types, or a failed read, leaves the selection unset.
    if (type >= offer().types().size() || !offer().read(offer().types()[type], &data)) return;
    if (offer().types()[type] == kText)
        gtk_selection_data_set_text(out, data.data(), int(data.size()));
    else
        gtk_selection_data_set(out, gtk_selection_data_get_target(out), 8,
                               reinterpret_cast<const guchar*>(data.data()), int(data.size()));
}

void lose(GtkClipboard*, gpointer) {
    if (!offering) replaceOffer({}, nullptr);
}

bool isText(GdkAtom target) {
    return gtk_targets_include_text(&target, 1);
}

// Names by which programs talk about the exchange itself.
bool isServiceName(const std::string& name) {
    for (const char* service : {"TARGETS", "MULTIPLE", "TIMESTAMP", "SAVE_TARGETS", "DELETE"})
        if (name == service) return true;
    return false;
}

}  // namespace

void offerClipboard(const std::vector<std::string>& types, ClipboardSource* source) {
    assert(script_thread::isCurrent());
    GtkTargetList* list = gtk_target_list_new(nullptr, 0);
    // The index travels with the target and comes back to provide as its type. With text/html and
    // text/plain, all of GTK's text targets carry 1.
    for (size_t i = 0; i < types.size(); ++i)
        if (types[i] == kText)
            gtk_target_list_add_text_targets(list, guint(i));
        else
            gtk_target_list_add(list, gdk_atom_intern(types[i].c_str(), FALSE), 0, guint(i));
    // An empty clipboard is one that was owned and given up.
    if (types.empty()) gtk_target_list_add(list, gdk_atom_intern_static_string("DELETE"), 0, 0);

    int count;
    GtkTargetEntry* targets = gtk_target_table_new_from_list(list, &count);
    offering = true;
    gtk_clipboard_set_with_data(clipboard(), targets, guint(count), provide, lose, nullptr);
    if (types.empty())
        gtk_clipboard_clear(clipboard());
    else
        gtk_clipboard_set_can_store(clipboard(), nullptr, 0);  // `run` leaves the data to the desktop
    offering = false;
    gtk_target_table_free(targets, count);
    gtk_target_list_unref(list);
    replaceOffer(types, source);
}

std::vector<std::string> clipboardTypes() {
    assert(script_thread::isCurrent());
    if (!offer().types().empty()) return offer().types();
    std::vector<std::string> types;
    GdkAtom* targets = nullptr;
    int count = 0;
    QuietLoop quiet;
    if (!gtk_clipboard_wait_for_targets(clipboard(), &targets, &count)) return types;
    // The many names for text become one entry, put first; the loop below then skips them.
    if (gtk_targets_include_text(targets, count)) types.push_back(kText);
    for (int i = 0; i < count; ++i) {
        char* name = gdk_atom_name(targets[i]);
        if (!isText(targets[i]) && !isServiceName(name)) types.push_back(name);
        g_free(name);
    }
    g_free(targets);
    return types;
}

bool readClipboard(const std::string& type, std::string* data) {
    assert(script_thread::isCurrent());
    if (!offer().types().empty()) return offer().read(type, data);
    QuietLoop quiet;
    if (type == kText) {
        char* text = gtk_clipboard_wait_for_text(clipboard());
        if (!text) return false;
        *data = text;
        g_free(text);
        return true;
    }
    GtkSelectionData* content =
        gtk_clipboard_wait_for_contents(clipboard(), gdk_atom_intern(type.c_str(), FALSE));
    if (!content) return false;
    int length;
    const guchar* bytes = gtk_selection_data_get_data_with_length(content, &length);
    // A negative length means that no data came, and leaves the caller's string alone; zero is a
    // valid, empty content.
    if (length >= 0) data->assign(reinterpret_cast<const char*>(bytes), size_t(length));
    gtk_selection_data_free(content);
    return length >= 0;
}

}  // namespace host
