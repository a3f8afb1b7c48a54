#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "tests/net/test_server.h"

// The real player and several sites. In texts "$a" stands for "http://a.localhost:PORT", and so on to "$e";
// places are written "a/path".
class NetworkTest : public testing::Test {
  protected:
    NetworkTest() {
        setenv("no_proxy", "*", 1);
        application.globals.traceSinkContext = this;
        application.globals.traceSink = [](void* context, const char* text) {
            auto& self = *static_cast<NetworkTest*>(context);
            self.trace += text;
            if (!self.resetsAt.empty() && self.trace.ends_with(self.resetsAt)) self.player->reset();
        };
    }

    std::string withSites(std::string text) const {
        for (char site = 'a'; site <= 'e'; ++site) {
            const std::string url =
                std::string("http://").append(1, site).append(".localhost:") + std::to_string(server.port);
            for (size_t at; (at = text.find({'$', site})) != text.npos;) text.replace(at, 2, url);
        }
        return text;
    }
    static std::string placeOf(std::string place) { return place.insert(1, ".localhost"); }

    void serve(const std::string& place, const std::string& body,
               const std::string& head = "200 OK\r\nContent-Type: text/xml") {
        server.set(placeOf(place), TestServer::response(body, withSites(head)));
    }
    void redirect(const std::string& place, const std::string& location, const std::string& status = "302") {
        serve(place, "moved", status + " Moved\r\nContent-Location: /wrong\r\nLocation: " + location);
    }
    std::vector<std::string> requestsFor(const std::string& place) {
        return server.requestsFor(placeOf(place));
    }

    // Its script has `ask(url)`, which loads a text and traces how that went.
    std::string movie(const std::string& script, int version = 8, const std::string& firstLines = "") const {
        std::string source = "#movie " + std::to_string(version) + " 100x100 50\n" + firstLines;
        source += R"(
            function reader(name) {
                var v = new LoadVars();
                v.onData = function(text) { trace(name + ": " + (text == undefined ? "failed" : text) + this.status); next(); };
                v.onHTTPStatus = function(status) { this.status = " " + status; };
                v.status = "";
                return v;
            }
            var steps = [];
            function then(step) { steps.push(step); }
            function next() { if (steps.length) steps.shift()(); else trace("end"); }
            function ask(url) { then(function() { reader(url.split("/").pop()).load(url); }); }
            stop();
        )";
        const odc::Bytes bytes = odc::buildMovie(withSites(source + script + "\n")).bytes;
        return {bytes.begin(), bytes.end()};
    }

    // What the movie traces before the line "end".
    std::string playUrl(const std::string& url) {
        trace.clear();
        if (player) application.close(*player);
        player = application.open(withSites(url).c_str());
        if (!player) return "not opened";
        auto hasEnded = [](void* lines) { return static_cast<std::string*>(lines)->ends_with("end\n"); };
        return host::stepUntil(hasEnded, &trace, 20000) ? trace.substr(0, trace.size() - 4)
                                                        : trace + "no end";
    }
    std::string play(const std::string& script, int version = 8) {
        serve("a/main.zmv", movie(script + "\nnext();", version));
        return playUrl("$a/main.zmv");
    }
    int openLoads() {
        int open = 0;
        application.globals.streams.forEach([&](RegisteredStream& stream) { open += !stream.closed; });
        return open;
    }
    void click() {
        host::sendMouse(player->window(), {.kind = host::MouseInput::kDown, .button = 1});
        host::step(100);
    }
    std::string writeFile(const std::string& name, const std::string& content) const {
        const std::string path = host::folder(host::Folder::kTemporary) + "/" + name;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }

    TestServer server;
    std::string trace;
    std::string resetsAt;  // a line: the script that traces it resets the player
    Application application;
    StandalonePlayer* player = nullptr;
};

inline std::string policy(const std::string& grants) {
    return "<?xml version=\"1.0\"?>\n<cross-domain-policy>" + grants + "</cross-domain-policy>\n";
}
