/*
 * Runs a script against an RTMP server inside the test and returns what the script traced.
 * playMovie() puts helpers before the script and a step that connects `nc` behind it. The script
 * must declare `connected` as a function, not assign it to a variable, because the prologue reads
 * the name before the script's own lines run.
 */
#pragma once

#include "tests/net/network_test.h"
#include "tests/net/streaming/rtmp_server.h"

// A movie whose connection `nc` calls `connected()` once it stands. Statuses are traced.
class ServerTest : public NetworkTest {
  protected:
    std::string uri() const { return "rtmp://127.0.0.1:" + std::to_string(rtmp.port) + "/app/part?key=1"; }

    // Keys of `on` are whole codes, though traces leave out what stands before the first dot. An
    // empty connectUri means uri().
    std::string playMovie(const std::string& script, const std::string& connectUri = "", int version = 8) {
        return play(R"(
#tag 60 $video 00 00 40 00 30 00 00 00
#place video screen 2
            function watch(object, name) {
                object.onStatus = function(info) {
                    trace(name + info.code.substr(info.code.indexOf(".") + 1) + (info.level == "error" ? "!" : ""));
                    if (on[info.code]) on[info.code](info);
                };
            }
            function finish(text) { trace(text); next(); }
            var on = {}, nc = new NetConnection(), ns;
            watch(nc, "");
            on["NetConnection.Connect.Success"] = connected;
            function stream() {
                ns = new NetStream(nc);
                watch(ns, "");
                screen.attachVideo(ns);
                return ns;
            }
)" + script + "\nthen(function() { nc.connect('" +
                        (connectUri.empty() ? uri() : connectUri) + "', 'one', {a: 2}); });",
                    version);
    }

    RtmpServer rtmp;
};
