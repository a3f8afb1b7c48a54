"""A session with the real program: real_player.py PLAYER MOVIE, in a network of its own."""
import os, subprocess, sys, zbug

number, told = os.pipe()
display = subprocess.Popen(["Xvfb", "-displayfd", str(told), "-nolisten", "tcp"], pass_fds=[told],
                           stderr=subprocess.DEVNULL)
os.environ["DISPLAY"] = ":" + os.read(number, 16).decode().strip()
os.environ["DBUS_SESSION_BUS_ADDRESS"] = "disabled:"
debugger = zbug.Debugger()
has_bytecode = "bytecode" in sys.argv[2]
line = 5 if has_bytecode else 4  # the first one of the function
player = subprocess.Popen(sys.argv[1:3])
try:
    assert debugger.wait("filesDone"), "no debugger was looked for"
    if has_bytecode:  # which is loaded when there is a debugger, and waits before its first line
        assert debugger.wait("stop")
    file = next(m[1] for m in debugger.log if m[0] == "file")
    debugger.send("break", 0, f"{file}:{line}")
    debugger.send("continue")
    assert debugger.wait("stop")[1] == f"{file}:{line}"
    debugger.send("over")
    assert debugger.wait("stop")[1] == f"{file}:{line + 1}"
    debugger.send("locals", 0)
    values = {m[1]: m[4] for m in debugger.wait("locals")[1][2:] if m[2] == 0 and m[1] != "$scopechain"}
    assert values == {"sum": "5", "$arguments": "2", "a": "2", "b": "3"}, values
    debugger.send("set", 0, "sum", "number", "40")
    debugger.send("continue")
    assert debugger.wait("trace")[1] == "total 40"
    assert debugger.wait("trace")[1] == "next frame"
finally:
    for process in player, display:
        process.terminate()
        process.wait()
