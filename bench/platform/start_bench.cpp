// From exec to the first picture of a small movie, against a window of the toolkit with a menu. Needs an X
// server of its own: xvfb-run -a start_bench
#include <gtk/gtk.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "odc/odc.h"

namespace {

// Starts the player and a GTK window by turns, each as a process of its own, and watches the
// middle pixel of a 400 x 300 area of the screen until it turns orange. start takes the elapsed
// time at that moment, kills the process, reads its CPU time and waits for the orange to go before
// the next one. The window comes from this same program, run with --peer. Movie, window and the
// pixel that isOrange reads share one size and one colour, so a change to either must reach them
// together.
constexpr int kWidth = 400, kHeight = 300, kRuns = 15;

// As many menus and items as the player's.
void fillMenuBar(GtkWidget* bar) {
    for (const char* title : {"File", "Edit", "Control", "View", "Help"}) {
        GtkWidget *top = gtk_menu_item_new_with_label(title), *menu = gtk_menu_new();
        for (int i = 0; i < 5; ++i)
            gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_menu_item_new_with_label("Item"));
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(top), menu);
        gtk_menu_shell_append(GTK_MENU_SHELL(bar), top);
    }
}

// The peer: an orange view below a menu bar.
int runPeer() {
    gtk_init(nullptr, nullptr);
    GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL),
              *column = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0), *bar = gtk_menu_bar_new(),
              *view = gtk_drawing_area_new();
    fillMenuBar(bar);
    gtk_container_add(GTK_CONTAINER(window), column);
    gtk_box_pack_start(GTK_BOX(column), bar, FALSE, FALSE, 0);
    gtk_box_pack_start(GTK_BOX(column), view, TRUE, TRUE, 0);
    // 128 / 255 becomes 0x80 in an 8-bit channel, the value isOrange compares with.
    auto paint = [](GtkWidget*, cairo_t* cr, gpointer) -> gboolean {
        cairo_set_source_rgb(cr, 1, 128 / 255.0, 0);
        cairo_paint(cr);
        return TRUE;
    };
    g_signal_connect(view, "draw", G_CALLBACK(+paint), nullptr);
    gtk_window_set_default_size(GTK_WINDOW(window), kWidth, kHeight);
    gtk_widget_show_all(window);
    // Runs until start kills the process; nothing here ends the loop.
    gtk_main();
    return 0;
}

bool isOrange(GdkWindow* screen) {
    GdkPixbuf* pixel = gdk_pixbuf_get_from_window(screen, kWidth / 2, kHeight / 2, 1, 1);
    const guchar* rgb = gdk_pixbuf_get_pixels(pixel);
    const bool is = rgb[0] == 0xFF && rgb[1] == 0x80 && rgb[2] == 0;
    g_object_unref(pixel);
    return is;
}

struct Times {
    std::vector<double> wall, cpu;  // milliseconds
};

void start(std::vector<std::string> command, Times* times) {
    GdkWindow* const screen = gdk_get_default_root_window();
    std::vector<char*> arguments;
    // The pointers lead into command, which is this call's own copy and must stay unchanged until
    // the spawn.
    for (std::string& word : command) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    pid_t process;
    const auto start = std::chrono::steady_clock::now();
    // Without a process the loop below would wait for orange for ever.
    if (posix_spawn(&process, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0) std::exit(1);
    while (!isOrange(screen)) usleep(500);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    kill(process, SIGKILL);
    rusage usage;
    // Reaps this child and gives the usage of it alone. The loop after it keeps the next run from
    // taking the old picture for its own.
    wait4(process, nullptr, 0, &usage);
    while (isOrange(screen)) usleep(500);
    auto ms = [](const timeval& t) { return double(t.tv_sec) * 1000 + double(t.tv_usec) / 1000; };
    times->wall.push_back(time.count());
    times->cpu.push_back(ms(usage.ru_utime) + ms(usage.ru_stime));
}

double median(std::vector<double> values) {
    std::ranges::sort(values);
    // With 15 runs this is index 7, the middle one.
    return values[values.size() / 2];
}

}  // namespace

int main(int argc, char** argv) {
    // Has to come before the rest, or the peer would start peers itself.
    if (argc > 1 && !std::strcmp(argv[1], "--peer")) return runPeer();
    gtk_init(&argc, &argv);
    const std::string movie =
        std::filesystem::temp_directory_path() / ("start" + std::to_string(getpid()) + ".zmv");
    const odc::Bytes bytes =
        odc::buildMovie("#movie 8 400x300 20\n#tag 9 FF 80 00\n#frame\n", ".", odc::Language::kOd2).bytes;
    // The stream is a temporary, closed at the end of the statement, so the file is complete
    // before the player opens it.
    std::ofstream(movie, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    Times player, peer;
    for (int i = 0; i < kRuns; ++i) {
        start({PLAYER, movie}, &player);
        start({std::filesystem::read_symlink("/proc/self/exe"), "--peer"}, &peer);
    }
    std::filesystem::remove(movie);
    printRatio("start to first picture, a toolkit window", median(player.wall), median(peer.wall), 1.2);
    printRatio("the same in CPU time", median(player.cpu), median(peer.cpu), 1.2);
}
