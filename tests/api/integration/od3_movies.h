#pragma once

#include "tests/net/network_test.h"

inline bool has(const std::string& text, const char* piece) {
    return text.find(piece) != text.npos;
}

// Movies of the second machine on several sites. The main one ends by tracing "end".
class Od3Movies : public NetworkTest {
  protected:
    // Its script has `id(f)`, the result or the error's number; `load(url, then, context)`, which calls
    // `then(loader)` on success and traces a failure; and `next()`, which runs the first of its `steps`.
    std::string od3(const std::string& script, const std::string& directives = "",
                    const std::string& options = "", int version = 10) const {
        const std::string source =
            "#movie " + std::to_string(version) + " 100x100 50 " + options + "\n" + directives + R"(
            function id(f:Function):* { try { return f(); } catch (e:Error) { return e.errorID; } }
            function ids(...fs):void { trace(fs.map(function(f, ...rest) { return String(id(f)); }).join(" ")); }
            var steps:Array = [];
            function next():void { if (steps.length) steps.shift()(); else trace("end"); }
            function failed(e:ErrorEvent):void { trace(e.type, e.text.substr(7, 4)); next(); }
            function load(url:String, then:Function, context:LoaderContext = null):void {
                steps.push(function():void {
                    var loader:Loader = addChild(new Loader()) as Loader;
                    loader.contentLoaderInfo.addEventListener("complete", function(e:Event):void { then(loader); next(); });
                    loader.contentLoaderInfo.addEventListener("ioError", failed);
                    loader.contentLoaderInfo.addEventListener("securityError", failed);
                    loader.load(new URLRequest(url), context);
                });
            }
            stop();
        )";
        const odc::Bytes bytes =
            odc::buildMovie(withSites(source + script + "\n"), ".", odc::Language::kOd3).bytes;
        return {bytes.begin(), bytes.end()};
    }

    std::string playOd3(const std::string& script, const std::string& directives = "") {
        serve("a/main.zmv", od3(script + "\nnext();", directives));
        return playUrl("$a/main.zmv");
    }
};
