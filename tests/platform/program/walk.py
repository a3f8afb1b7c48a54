#!/usr/bin/env python3
"""Uses the real program on a real desktop as its user does: walk.py PLAYER ODC [FOLDER].

Needs an X server. xdotool is the user and xclip another program. The movies answer F2 by putting what they know of
themselves on the clipboard. With FOLDER, it keeps a picture of the screen after each step there."""
import functools, http.server, os, signal, subprocess, sys, tempfile, threading, time
from pathlib import Path

player, odc = sys.argv[1:3]
pictures = sys.argv[3] if len(sys.argv) > 3 else None
scale = int(os.environ.get("GDK_SCALE", 1))
home = Path(tempfile.mkdtemp(prefix="walk"))
environment = dict(os.environ, HOME=str(home), NO_AT_BRIDGE="1", GSETTINGS_BACKEND="memory", GDK_BACKEND="x11",
                   DBUS_SESSION_BUS_ADDRESS="disabled:", LC_ALL="C.UTF-8")
signal.signal(signal.SIGHUP, signal.SIG_DFL)  # nohup may have started the tests
PATIENCE = 60  # seconds for whatever ends by itself: a busy machine takes its time

ORK1 = """#movie 8 300x200 20
#tag 9 CC DD EE
#box b 60 40 0000FF
#place b - 1 20 20
#frame +9
createTextField("t", 10, 100, 20, 150, 30);
t.type = "input"; t.border = true; t.text = "hello";
chosen = "-";
menu = new ContextMenu();
menu.customItems.push(new ContextMenuItem("Own Item", function() { chosen = "own"; }));
Key.addListener({onKeyDown: function() {
  if (Key.getCode() == 113) System.setClipboard([_quality, Stage.displayState, Stage.scaleMode,
                                                 Math.round(_root._xmouse), t.text, chosen, _currentframe,
                                                 System.security.sandboxType].join(" "));
}});
stop();
"""
ORK2 = """#movie 10 300x200 20
var chosen:String = "-";
var menu:ContextMenu = new ContextMenu();
menu.hideBuiltInItems();
var item:ContextMenuItem = new ContextMenuItem("Own Item");
item.addEventListener("menuItemSelect", function(e:*):void { chosen = "own"; });
menu.customItems.push(item);
MovieClip(root).contextMenu = menu;
stage.addEventListener("keyDown", function(e:KeyboardEvent):void {
  if (e.keyCode == 113) Clipboard.generalClipboard.putData("tav:text", chosen + " " + stage.displayState);
});
"""

FAILING = """#movie 10 300x200 20
addEventListener("failed", function(e:Event):void { throw new Error("failed"); });
dispatchEvent(new Event("failed"));  // a dialog tells of it, and the script waits
for (var i:int = 0; i < 1000000; i++) {}
SharedObject.getLocal("later").data.script = "went on";
"""


class Quiet(http.server.SimpleHTTPRequestHandler):
    def log_message(self, *_):
        pass


def run(*command, **options):
    return subprocess.run([str(word) for word in command], env=environment, stdout=subprocess.PIPE,
                          stderr=subprocess.PIPE, text=True, timeout=PATIENCE, **options)


def until(what, ask, seconds=PATIENCE):
    """Asks until the answer is true, and answers it."""
    end = time.monotonic() + seconds
    while True:
        answer = ask()
        if answer:
            return answer
        if time.monotonic() > end:
            picture("failed")
            shown = run("xdotool", "search", "--onlyvisible", "--name", ".", "getwindowname", "%@").stdout.split("\n")
            sys.exit(f"walk: {what}: not after {seconds} s, with the windows {shown}")
        time.sleep(0.1)


def picture(name):
    if pictures:
        time.sleep(0.5)
        run("import", "-window", "root", f"{pictures}/{name}.png")


def window(name):
    """The window with that in its title, once it has the keyboard."""
    def find():
        found = run("xdotool", "search", "--onlyvisible", "--name", name).stdout.split()
        return found and run("xdotool", "getactivewindow").stdout.strip() in found and found[-1]
    found = until(f"window {name}", find)
    time.sleep(0.3)
    return found


def file_dialog(opener):
    """Waits until another window has taken the keyboard from the one whose button opens it."""
    until("file dialog", lambda: run("xdotool", "getactivewindow").stdout.strip() not in ("", opener))
    time.sleep(1)


def keys(*names):
    for name in names:
        run("xdotool", "key", name)
        time.sleep(0.15)


def point(at, x, y):
    run("xdotool", "mousemove", "--window", at, x * scale, y * scale)


def click(at, x, y, button=1):
    point(at, x, y)
    time.sleep(0.1)
    run("xdotool", "click", button)
    time.sleep(0.4)


def clipboard():
    return run("xclip", "-o", "-selection", "clipboard").stdout


def expect(what, ask, wanted):
    """The movie's answer to F2, once it is the one that is wanted."""
    last = None
    def check():
        nonlocal last
        keys("F2")
        last = ask(clipboard())
        return last == wanted
    end = time.monotonic() + 15
    while not check():
        if time.monotonic() > end:
            picture("failed")
            sys.exit(f"walk: {what}: {last!r} in place of {wanted!r}")
    print("ok", what)


def field(index):
    return lambda text: (text.split(" ") + [""] * 8)[index]


def same(what, value, wanted):
    if value != wanted:
        sys.exit(f"walk: {what}: {value!r} in place of {wanted!r}")
    print("ok", what)


def start(*arguments, folder=None, program=None):
    return subprocess.Popen([program or player, *map(str, arguments)], env=environment, cwd=folder)


def end(process, what, signal_number=signal.SIGTERM):
    process.send_signal(signal_number)
    same(what, process.wait(PATIENCE), 0)


def movie(name, source):
    text = home / (name + (".od2" if source is ORK1 else ".od3"))
    text.write_text(source)
    same(f"movie {name}", run(odc, "movie", text, "-o", home / f"{name}.zmv").returncode, 0)
    return home / f"{name}.zmv"


def command_line(first):
    usage = run(player, "--help")
    same("--help", (usage.returncode, usage.stdout.startswith("Usage: zindo-player")), (0, True))
    wrong = run(player, "--wrong")
    same("unknown option", (wrong.returncode, "Usage: zindo-player" in wrong.stderr), (1, True))
    made = run(player, "--create-projector", first)
    same("--create-projector", (made.returncode, made.stdout.strip()), (0, f"{first}.prj.app"))
    missing = run(player, "/no/such.zmv")
    same("missing file, told to a program", (missing.returncode, "no such file" in missing.stderr), (1, True))
    process = subprocess.Popen(["sh", "-c", 'exec "$0" /no/such.zmv >&- 2>&-', player], env=environment)
    window("Zindo Player")
    picture("missing")
    keys("Return")
    same("missing file", process.wait(PATIENCE), 1)


def menus_and_keys(first):
    process = start()
    main = window("Zindo Player")
    picture("empty")
    keys("ctrl+o")
    window("Open Movie")
    picture("open")
    run("xdotool", "type", "--delay", "5", str(first))
    keys("Return")
    main = window("first.zmv")
    picture("movie")

    for number, left in enumerate((15, 55, 110, 165, 212)):
        click(main, left, 10)
        picture(f"menu{number}")
        keys("Escape", "Escape")
    click(main, 165, 10)
    keys("Down", "Down", "Down", "Return")  # Zoom In
    point(main, 290, 150)
    expect("zoom in", lambda text: field(3)(text) < "225" and field(3)(text) > "210", True)
    keys("ctrl+2")
    expect("show all", lambda text: field(3)(text)[:2], "29")
    click(main, 165, 10)
    keys("Up", "Up", "Right")
    picture("quality")
    keys("Return")
    expect("quality", field(0), "LOW")

    click(main, 40, 150, 3)
    picture("context")
    keys("Down", "Return")
    expect("context menu", field(5), "own")

    keys("ctrl+f")
    expect("full screen", field(1), "fullScreen")
    picture("full")
    keys("Escape")
    expect("back in the window", field(1), "normal")
    return process


def text_with_others(main):
    click(main, 180, 60)
    click(main, 180, 60, 3)
    picture("text menu")
    keys("Escape")
    keys("ctrl+a", "ctrl+c")
    until("copied text", lambda: clipboard() == "hello")
    subprocess.run(
        ["xclip", "-i", "-selection", "clipboard"], env=environment, input=b"outside", timeout=PATIENCE,
        stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    until("text of another program", lambda: clipboard() == "outside")
    keys("ctrl+v")
    expect("copy and paste", field(4), "outside")


def projector(main, name):
    click(main, 15, 10)
    keys("Down", "Down", "Down", "Down", "Return")
    window("Create Projector")
    picture("projector")
    target = home / f"{name}.app"
    keys("ctrl+a")
    run("xdotool", "type", "--delay", "5", str(target))
    keys("Return")
    until("projector", target.exists)
    other = home / "other"
    other.mkdir(exist_ok=True)
    moved = target.rename(other / name)
    return start("/ignored.zmv", folder="/", program=moved)


def projector_of_site():
    """What a server has sent gets no more rights by being kept."""
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Quiet, directory=home))
    threading.Thread(target=server.serve_forever, daemon=True).start()
    process = start(f"http://localhost:{server.server_port}/first.zmv")
    made = projector(window("localhost.*first.zmv"), "kept")
    end(process, "the site's movie ends")
    window("localhost.*first.zmv")
    expect("sandbox of a site's projector", field(7), "remote")
    keys("ctrl+w")
    same("the site's projector ends", made.wait(PATIENCE), 0)
    server.shutdown()


def terminal_goes(first):
    process = subprocess.Popen(["nohup", player, first], env=environment, stdout=subprocess.DEVNULL,
                               stderr=subprocess.DEVNULL)
    window("first.zmv")
    process.send_signal(signal.SIGHUP)
    time.sleep(1)
    same("nohup", process.poll(), None)
    end(process, "the end after nohup")


def display_goes():
    """As when the user logs out."""
    source = home / "store.od2"
    source.write_text('#movie 8 300x200 20\nSharedObject.getLocal("kept").data.x = 1;\nstop();\n')
    run(odc, "movie", source, "-o", home / "store.zmv")
    told, tell = os.pipe()
    screen = subprocess.Popen(["Xvfb", "-displayfd", str(tell)], pass_fds=[tell], stderr=subprocess.DEVNULL)
    own = environment["DISPLAY"]
    environment["DISPLAY"] = ":" + os.read(told, 16).decode().strip()
    process = start(home / "store.zmv")
    until("the movie plays", lambda: run("xdotool", "search", "--onlyvisible", "--name", "store.zmv").stdout)
    screen.terminate()
    screen.wait(PATIENCE)
    process.wait(PATIENCE)
    environment["DISPLAY"] = own
    same("stored though the display goes", len(list(home.rglob("kept.sol"))), 1)


def libraries_missing():
    """What needs them fails, the rest plays on, and the user reads which they are."""
    broken = home / "broken"
    broken.mkdir()
    for name in ("libpcre2-16.so.0", "libasound.so.2", "libcurl.so.4", "libssl.so.3"):
        (broken / name).touch()
    source = home / "needs.od3"
    source.write_text("""#movie 10 300x200 20 od3 attributes=1
var failed:String = "";
var loader:URLLoader = new URLLoader();
loader.addEventListener("securityError", function(e:*):void { failed = e.type; });  // no policy file came
loader.load(new URLRequest("http://localhost:8099/"));
var sound:Sound = new Sound();
sound.addEventListener("sampleData", function(e:*):void { e.data.length = 8 * 4096; });
sound.start();
stage.addEventListener("keyDown", function(e:KeyboardEvent):void {
  if (e.keyCode == 113) Clipboard.generalClipboard.putData("tav:text", failed + " " + "a1".search(/\\d/));
});
""")
    run(odc, "movie", source, "-o", home / "needs.zmv")
    environment["LD_LIBRARY_PATH"] = str(broken)
    with open(home / "told", "w") as told:
        process = subprocess.Popen([player, home / "needs.zmv"], env=environment, stderr=told)
    del environment["LD_LIBRARY_PATH"]
    window("Zindo Player")
    picture("libraries")
    main = run("xdotool", "search", "--onlyvisible", "--name", "needs.zmv").stdout.split()[-1]

    # Each library is missed in its own time, perhaps with a dialog of its own.
    def answers():
        if run("xdotool", "getactivewindow").stdout.strip() != main:
            time.sleep(1)  # until it takes keys
            keys("Return")
            return False
        keys("F2")
        return clipboard() == "securityError 1"
    until("the movie plays without libraries", answers)
    same("the missing libraries", [name in (home / "told").read_text() for name in ("pcre2", "asound", "curl")],
         [False, True, True])  # regular expressions are a part of the program
    end(process, "without libraries")


def starts_with_few_libraries(process):
    """Most of the time until the first picture goes into loading them."""
    loaded = Path(f"/proc/{process.pid}/maps").read_text()
    same("loaded too early", [name for name in ("libcurl", "libasound") if name in loaded], [])


def main():
    manager = subprocess.Popen(["openbox"], env=environment, stderr=subprocess.DEVNULL)
    try:
        first, second = movie("first", ORK1), movie("second", ORK2)
        # Whole stacks: else a leak of the desktop's libraries may not show whose it is, and count as the player's.
        environment["ASAN_OPTIONS"] = "fast_unwind_on_malloc=0"
        command_line(first)
        terminal_goes(first)
        display_goes()
        unwinding, environment["ASAN_OPTIONS"] = environment["ASAN_OPTIONS"], "detect_leaks=0"  # it is slow
        libraries_missing()
        environment["ASAN_OPTIONS"] = unwinding
        process = menus_and_keys(first)
        starts_with_few_libraries(process)
        text_with_others(window("first.zmv"))
        made = projector(window("first.zmv"), "moved")
        window("moved")
        expect("projector", field(4), "hello")
        expect("sandbox of the user's own projector", field(7), "localTrusted")
        keys("ctrl+w")
        same("the projector ends with its window", made.wait(PATIENCE), 0)

        window("first.zmv")
        keys("ctrl+o")
        window("Open Movie")
        end(process, "signal while a dialog is open")

        process = start(movie("failing", FAILING))
        window("Zindo Player")
        end(process, "signal while a script waits")
        same("the script has not gone on", list(home.rglob("later*")), [])

        projector_of_site()

        # GTK's file dialog may have work under way when the program ends; its memory is no leak of the player's.
        environment["ASAN_OPTIONS"] = "detect_leaks=0"
        process = start(first)
        window("first.zmv")
        keys("ctrl+o")
        at = window("Open Movie")
        keys("Tab", "Return")
        file_dialog(at)
        end(process, "signal while a file dialog is open", signal.SIGHUP)

        process = start()
        window("Zindo Player")
        keys("ctrl+o")
        at = window("Open Movie")
        keys("Tab", "Return")  # Browse...
        file_dialog(at)
        picture("browse")
        keys("slash")  # opens a line for the path
        time.sleep(0.5)
        run("xdotool", "type", "--delay", "20", str(second)[1:])
        time.sleep(0.5)
        keys("Return")
        at = window("second.zmv")
        click(at, 40, 150, 3)
        picture("context2")
        keys("Down", "Return")
        expect("context menu of the second machine", field(0), "own")
        keys("ctrl+q")
        same("Quit", process.wait(PATIENCE), 0)
    finally:
        manager.terminate()


main()
