"""Debugs a movie in the real program as a person does: real_player.py PLAYER MOVIE, in a network of its own."""
import os, pathlib, signal, subprocess, sys

number, told = os.pipe()
display = subprocess.Popen(["Xvfb", "-displayfd", str(told), "-nolisten", "tcp"], pass_fds=[told],
                           stderr=subprocess.DEVNULL)
os.environ["DISPLAY"] = ":" + os.read(number, 16).decode().strip()
os.environ["DBUS_SESSION_BUS_ADDRESS"] = "disabled:"
debugger = subprocess.Popen([sys.executable, "-u", pathlib.Path(__file__).with_name("zbug.py")],
                            stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
started = [display, debugger]
signal.signal(signal.SIGALRM, lambda *_: sys.exit("and then nothing"))
signal.alarm(200)

def hear(*texts):
    for text in texts:
        while text not in (line := debugger.stdout.readline()):
            assert line, f"it has ended without {text}"
            print(line, end="")

# The first line of the function, a member, and what follows the error: in OD2 the movie loads itself anew.
file, line, member, last = "stopped.od2", 4, "_global.Infinity = Infinity", ["The movie waits"]
if has_bytecode := "bytecode" in sys.argv[2]:
    file, line, member, last = "stopped.od3", 5, "this.currentFrame = 1", []
path, _, value = member.partition(" = ")
try:
    hear("Waiting for a movie")
    started.append(subprocess.Popen(sys.argv[1:3]))
    hear("The movie waits")
    if has_bytecode:  # which is loaded when there is a debugger, and waits before its first line
        hear(file)
    for typed, *heard in ((f"break {file}:{line}\ncontinue\nover\nlocals",  # each waits until the movie does
                           f"{file}:{line}", f"{file}:{line + 1}", "sum = 5", "$arguments = 2", "a = 2", "b = 3"),
                          (f"print a\nprint {path}", "a = 2", f" = {value}"), ("set sum number 40",),
                          ("continue", "total 40", "next frame", "An error", f"{file}:11"), ("continue", *last)):
        print(">", typed)
        print(typed, file=debugger.stdin, flush=True)
        hear(*heard)
finally:
    for process in started:
        process.terminate()
        process.wait()
