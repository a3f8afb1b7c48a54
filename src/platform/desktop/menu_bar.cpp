/*
 * Builds the toolkit's menus from the player's list in `menuBar()` and hands back what the user
 * picks. The bar gets one entry for each titled menu, with an empty menu behind it; showing that
 * menu lets the player update its list first and then fills it by id. A pop-up is filled at once
 * from the menu it is given, but its submenus again wait until they show. Ids stored on the
 * widgets lead from a chosen item back to the player, whose events are looked up anew before each
 * call.
 */
#include "platform/linux/menu_bar.h"

#include <string>

#include "platform/desktop/gtk_window.h"

namespace host {
namespace {

// Menus of the toolkit are filled from the player's each time they open. Ids travel as data of the widgets.
constexpr char kMenu[] = "zindo-menu", kItem[] = "zindo-item", kCommand[] = "zindo-command";

// A widget without this id gives 0, since the missing data reads as null.
int idOf(gpointer widget, const char* name) {
    return GPOINTER_TO_INT(g_object_get_data(G_OBJECT(widget), name));
}

void setId(gpointer widget, const char* name, int id) {
    g_object_set_data(G_OBJECT(widget), name, GINT_TO_POINTER(id));
}

GtkWidget* makeMenu(Window* window, int id);

// Prefixes are cut off in the order Ctrl, Shift, Alt, and must come in that order: "Ctrl+Shift+S"
// leaves "S" with two modifiers. This sets only what the label shows; it connects no key to the
// item.
void showShortcut(GtkWidget* item, std::string shortcut) {
    guint modifiers = 0;
    for (auto [name, mask] : {std::pair("Ctrl+", GDK_CONTROL_MASK), std::pair("Shift+", GDK_SHIFT_MASK),
                              std::pair("Alt+", GDK_MOD1_MASK)})
        if (shortcut.starts_with(name)) {
            modifiers |= mask;
            shortcut.erase(0, std::string_view(name).size());
        }
    if (shortcut.empty()) return;
    // One character is taken as itself, so "Ctrl++" ends as "+"; longer rests must be key names
    // that GDK knows.
    const guint symbol = shortcut.size() == 1 ? gdk_unicode_to_keyval(guchar(shortcut[0]))
                                              : gdk_keyval_from_name(shortcut.c_str());
    gtk_accel_label_set_accel(GTK_ACCEL_LABEL(gtk_bin_get_child(GTK_BIN(item))), symbol,
                              GdkModifierType(modifiers));
}

void itemChosen(GtkMenuItem* widget, gpointer data) {
    Visit visit(static_cast<Window*>(data));
    if (visit.events())
        visit.events()->menuChosen(idOf(widget, kMenu), idOf(widget, kItem), idOf(widget, kCommand));
}

GtkWidget* makeItem(Window* window, int menu, const MenuItem& item) {
    if (item.text == "-") return gtk_separator_menu_item_new();
    // No screen has room for more, and the toolkit would set letters with thousands of accents for hours.
    constexpr glong kLongest = 500;
    std::string text = validText(item.text);
    // The limit counts characters but `resize` counts bytes: 600 letters of two bytes each are cut
    // at byte 1000, never inside a letter.
    if (g_utf8_strlen(text.c_str(), -1) > kLongest)
        text.resize(size_t(g_utf8_offset_to_pointer(text.c_str(), kLongest) - text.c_str()));
    GtkWidget* widget = item.checked ? gtk_check_menu_item_new_with_label(text.c_str())
                                     : gtk_menu_item_new_with_label(text.c_str());
    // Must come before the handler is connected: setting the mark emits "activate", which would
    // run the command while the menu is being built.
    if (item.checked) gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(widget), TRUE);
    gtk_widget_set_sensitive(widget, item.enabled);
    showShortcut(widget, item.shortcut);
    if (item.submenu) {
        // The submenu stays empty until it shows, so even menus that name each other do not
        // recurse without end.
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(widget), makeMenu(window, item.submenu));
        return widget;
    }
    setId(widget, kMenu, menu);
    setId(widget, kItem, item.item);
    setId(widget, kCommand, item.command);
    g_signal_connect(widget, "activate", G_CALLBACK(itemChosen), window);
    return widget;
}

void forEachItem(GtkWidget* shell, void (*act)(GtkWidget*)) {
    // The list is a copy, so `act` may destroy the items during the walk.
    GList* items = gtk_container_get_children(GTK_CONTAINER(shell));
    for (GList* item = items; item; item = item->next) act(GTK_WIDGET(item->data));
    g_list_free(items);
}

void addItems(GtkWidget* widget, Window* window, const Menu& menu) {
    for (const MenuItem& item : menu.items)
        gtk_menu_shell_append(GTK_MENU_SHELL(widget), makeItem(window, menu.id, item));
    forEachItem(widget, gtk_widget_show);
}

void menuShown(GtkWidget* widget, gpointer data) {
    Window* window = static_cast<Window*>(data);
    const int id = idOf(widget, kMenu);
    Visit visit(window);
    finishWord(window, gtk_get_current_event_time());
    // The player may change its menus here, so the list is read afterwards, and the events are
    // checked again.
    if (visit.events()) visit.events()->menuOpening(id);
    if (!visit.events()) return;
    watchKeyboard(window);
    forEachItem(widget, gtk_widget_destroy);
    for (const Menu& menu : menuBar())
        if (menu.id == id) addItems(widget, window, menu);
}

GtkWidget* makeMenu(Window* window, int id) {
    GtkWidget* widget = gtk_menu_new();
    setId(widget, kMenu, id);
    g_signal_connect(widget, "show", G_CALLBACK(menuShown), window);
    return widget;
}

// The toolkit wants to know the event that a menu opens for; a script may open one without any.
GdkEvent* eventForMenu(GdkWindow* view) {
    // Either way the caller owns the event and must free it.
    if (GdkEvent* current = gtk_get_current_event()) return current;
    GdkEvent* event = gdk_event_new(GDK_BUTTON_PRESS);
    // Freeing the event drops a reference to its window, hence the extra one.
    event->button.window = GDK_WINDOW(g_object_ref(view));
    gdk_event_set_device(event,
                         gdk_seat_get_pointer(gdk_display_get_default_seat(gdk_window_get_display(view))));
    return event;
}

}  // namespace

void fillMenuBar(Window* window) {
    forEachItem(window->bar, gtk_widget_destroy);
    for (const Menu& menu : menuBar()) {
        // An untitled menu has no place in the bar, but items can still open it by id as a
        // submenu.
        if (menu.title.empty()) continue;
        GtkWidget* item = gtk_menu_item_new_with_label(menu.title.c_str());
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), makeMenu(window, menu.id));
        gtk_menu_shell_append(GTK_MENU_SHELL(window->bar), item);
    }
    forEachItem(window->bar, gtk_widget_show);
}

void popUpMenu(Window* window, int x, int y, const Menu& menu) {
    GdkWindow* view = gtk_widget_get_window(window->view);
    if (!view) return;
    // Destroying the old menu also clears `popUp`, through the handler connected below.
    if (window->popUp) gtk_widget_destroy(window->popUp);
    window->popUp = gtk_menu_new();
    // The window system may close it at any time.
    g_signal_connect(window->popUp, "destroy", G_CALLBACK(gtk_widget_destroyed), &window->popUp);
    addItems(window->popUp, window, menu);
    gtk_menu_attach_to_widget(GTK_MENU(window->popUp), window->view, nullptr);
    // In the view's coordinates: for 40, 30 the menu's top left corner goes to 41, 31, if there is
    // room.
    const GdkRectangle place = {x, y, 1, 1};
    GdkEvent* trigger = eventForMenu(view);
    gtk_menu_popup_at_rect(GTK_MENU(window->popUp), view, &place, GDK_GRAVITY_SOUTH_EAST,
                           GDK_GRAVITY_NORTH_WEST, trigger);
    gdk_event_free(trigger);
    watchKeyboard(window);
}

void openMenuBar(Window* window) {
    GList* items = gtk_widget_get_visible(window->bar)
                       ? gtk_container_get_children(GTK_CONTAINER(window->bar))
                       : nullptr;
    if (items) gtk_widget_mnemonic_activate(GTK_WIDGET(items->data), FALSE);
    g_list_free(items);
}

void setMenuBar(const std::vector<Menu>& menus) {
    // Stored first, because `fillMenuBar` reads the list from there.
    menuBar() = menus;
    for (Window* window : openWindows()) fillMenuBar(window);
}

}  // namespace host
