#include "security/policy_file_manager.h"
#include "tests/net/network_test.h"

namespace {

using Policies = NetworkTest;

const std::string kEverybody = "<allow-access-from domain='*'/>";

std::string siteControl(const std::string& rule) {
    return "<site-control permitted-cross-domain-policies='" + rule + "'/>";
}

TEST_F(Policies, TheMasterFileDecidesAndIsKept) {
    for (const char* place : {"b/data", "c/data", "d/data", "e/data"}) serve(place, "data");
    serve("b/crossdomain.xml", policy("<allow-access-from domain='*.localhost'/>"));
    serve("c/crossdomain.xml", policy("<allow-access-from domain='b.localhost'/>"));
    redirect("e/crossdomain.xml", "$b/crossdomain.xml");
    EXPECT_EQ(play(R"(new LoadVars().load("$b/data");
                      ask("$b/data"); ask("$b/data"); ask("$c/data"); ask("$d/data"); ask("$d/data");
                      ask("//c.localhost:" + "$c".split(":").pop() + "/data?x:y");)"),
              "data: data 200\ndata: data 200\ndata: failed\ndata: failed\ndata: failed\ndata?x:y: failed\n");
    EXPECT_EQ(requestsFor("b/crossdomain.xml").size(), 1u);
    EXPECT_EQ(requestsFor("b/data").size(), 3u);
    EXPECT_EQ(requestsFor("d/crossdomain.xml").size(), 1u);
    EXPECT_TRUE(requestsFor("c/data").empty() && requestsFor("d/data").empty());
    EXPECT_EQ(play("ask('$e/data');"), "data: failed\n");
}

TEST_F(Policies, AllThatIsRedirectedAtOnceWaitsForTheFile) {
    for (const std::string& grant : {kEverybody, std::string()}) {
        serve("b/crossdomain.xml", policy(grant));
        serve("b/data", "data");
        for (const char* place : {"a/1", "a/2", "a/3"}) redirect(place, "$b/data");
        const std::string answer = grant.empty() ? "item: failed 0\n" : "item: data 200\n";
        EXPECT_EQ(play(R"(
            then(function() { for (var i = 1; i <= 3; i++) reader("item").load("$a/" + i); });
            then(function() {});
            then(function() {});)"),
                  answer + answer + answer);
    }
}

TEST_F(Policies, AFailedFileIsTriedAgainAfterTenSeconds) {
    play(
        "ask('$b/data'); function again() { ask('$b/data'); next(); } setTimeout(again, 5000); "
        "setTimeout(again, 15000);");
    serve("b/crossdomain.xml", policy(kEverybody));
    serve("b/data", "data");
    host::step(14000);
    ASSERT_TRUE(
        host::stepUntil([](void* lines) { return static_cast<std::string*>(lines)->ends_with("200\nend\n"); },
                        &trace, 20000));
    EXPECT_EQ(trace, "data: failed\nend\ndata: failed\nend\ndata: data 200\nend\n");
}

TEST_F(Policies, OtherFilesCountAsTheSiteSays) {
    const std::string kXml = "200 OK\r\nContent-Type: text/xml";
    const std::string kOwnType = "200 OK\r\nContent-Type: Text/X-Cross-Domain-Policy; charset=utf-8";
    const std::string kRule = "\r\nX-Permitted-Cross-Domain-Policies: ";
    const struct {
        std::string master, head;
        bool counts;
    } cases[] = {
        {"", kXml, false},
        {siteControl("all"), kXml, true},
        {siteControl("master-only"), kOwnType, false},
        {siteControl("by-content-type"), kXml, false},
        {siteControl("by-content-type"), kOwnType, true},
        {siteControl("none") + kEverybody, kXml, false},
        {siteControl("all"), "200 OK\r\nContent-Type: image/gif", false},
        {siteControl("all"), "200 OK\r\nX-Content-Type: text/xml", false},
        {siteControl("all"), kXml + kRule + "none-this-response", false},
        {"", kXml + kRule + "all", true},
        {"", kXml + kRule + "all, master-only", false},
    };
    serve("b/pub/data", "data");
    for (const char* place : {"b/secret", "b/pub/..%2Fsecret"}) serve(place, "secret");
    for (const auto& [master, head, counts] : cases) {
        serve("b/crossdomain.xml", policy(master));
        serve("b/pub/policy.xml", policy(kEverybody), head);
        EXPECT_EQ(play(R"(System.security.loadPolicyFile("$b/pub/policy.xml");
                          ask("$b/pub/data"); ask("$b/pub/../secret"); ask("$b/pub/%2e%2E/secret");
                          ask("$b/pub/..%2Fsecret");)"),
                  std::string(counts ? "data: data 200\n" : "data: failed\n") +
                      "secret: failed\nsecret: failed\n..%2Fsecret: failed\n")
            << master << head;
    }
}

// Anybody on a host may have a server at some port.
TEST_F(Policies, AServerSetsNoRulesForAnotherPortOfItsHost) {
    TestServer neighbour;
    const std::string other = "http://b.localhost:" + std::to_string(neighbour.port);
    const std::string allowAll = "200 OK\r\nContent-Type: text/xml\r\nX-Permitted-Cross-Domain-Policies: all";
    for (const char* place : {"b.localhost/data", "b.localhost/crossdomain.xml"})
        neighbour.set(place, TestServer::response(policy(siteControl("all") + kEverybody), allowAll));
    serve("b/crossdomain.xml", policy(""));
    serve("b/pub/policy.xml", policy(kEverybody));
    serve("b/pub/data", "data");
    EXPECT_EQ(play("ask('" + other + R"(/data');
                  then(function() { System.security.loadPolicyFile("$b/pub/policy.xml"); next(); });
                  ask("$b/pub/data");)"),
              "data: " + policy(siteControl("all") + kEverybody) + " 200\ndata: failed\n");
}

TEST_F(Policies, AReplyWithoutHeadersCountsAndIsReported) {
    application.globals.config.policyFileLog = true;
    for (const char* place : {"b.localhost/crossdomain.xml", "b.localhost/pub/policy.xml"})
        server.set(place, "HTTP/1.0 200 OK\r\n\r\n" + policy(kEverybody));
    server.set("c.localhost/crossdomain.xml", policy(kEverybody));  // by no protocol at all
    for (const char* place : {"b/data", "c/data"}) serve(place, "data");
    EXPECT_EQ(play("ask('$b/data'); ask('$c/data');"), "data: data 200\ndata: failed\n");
    std::ifstream log(host::folder(host::Folder::kData) + "/Logs/policyfiles.txt");
    const std::string lines{std::istreambuf_iterator<char>(log), {}};
    EXPECT_NE(lines.find("Warning: The reply with the policy file " + withSites("$b/crossdomain.xml")),
              lines.npos)
        << lines;
}

TEST_F(Policies, HeadersAndUploadsNeedAGrantBeforeTheyAreSent) {
    serve("b/crossdomain.xml",
          policy(kEverybody + "<allow-http-request-headers-from domain='*' headers='X-A*,Key'/>"));
    serve("b/form", "ok");
    EXPECT_EQ(play(R"(
        function post(header) {
            then(function() { var v = new LoadVars(); v.a = 1; v.addRequestHeader(header, "1"); v.sendAndLoad("$b/form", reader(header)); });
        }
        function upload(path, field, boundary, parts) {
            var v = new LoadVars(), line = "--" + (parts || "B");
            v.addRequestHeader("Content-Type", "multipart/form-data; " + (boundary || "boundary=B"));
            v.toString = function() { return line + "\r\nContent-Disposition: form-data; " + field + "\r\n\r\nx\r\n" + line + "--"; };
            v.send("$c/" + path);
        }
        upload("field", "name=a");
        upload("file", "name=a; FileName=a.txt");
        upload("field", "name=a", 'boundary="B"');
        // To some servers "C" is what parts this.
        var hidden = 'name=a\r\n\r\n--C\r\nContent-Disposition: form-data; name=a; filename=f\r\n\r\nx\r\n--C--';
        upload("file", hidden, "boundary*=C; boundary=B");
        upload("file", hidden, "boundary =C; boundary=B");
        upload("file", hidden.split("--C").join('--B"C'), 'boundary=B"C', "BC");
        post("x-any"); post("X-Bad"); post("key"); ask("$c/data");)"),
              "x-any: ok 200\nX-Bad: failed\nkey: ok 200\ndata: failed\n");
    EXPECT_EQ(requestsFor("b/form").size(), 2u);
    EXPECT_EQ(requestsFor("c/field").size(), 2u);
    EXPECT_TRUE(requestsFor("c/file").empty());
}

TEST_F(Policies, PixelsCanBeReadOnceTheFileIsThere) {
    serve("b/crossdomain.xml", policy(kEverybody));
    serve("c/crossdomain.xml", policy(""));
    play(R"(var loader = new MovieClipLoader();
            loader.checkPolicyFile = true;
            loader.onLoadError = next;
            then(function() { loader.loadClip("$b/image.png", 1); });
            then(function() { loader.loadClip("$c/image.png", 1); });)");
    auto status = [&](const char* url) {
        return checkMediaAccess(*player, *player->securityContextOfRoot(), withSites(url).c_str());
    };
    EXPECT_EQ(status("$a/image.png"), AccessStatus::kAllowed);
    EXPECT_EQ(status("$b/image.png"), AccessStatus::kAllowed);
    EXPECT_EQ(status("$c/image.png"), AccessStatus::kPolicyRefuses);
    EXPECT_EQ(status("$d/image.png"), AccessStatus::kPolicyNotLoaded);
}

class SocketRequest final : public LoadRequest {
  public:
    SocketRequest(Player& player, int port, std::string& answer)
        : LoadRequest(player, *player.securityContextOfRoot(),
                      ("xmlsocket://127.0.0.1:" + std::to_string(port)).c_str()),
          answer_(answer) {}
    void onResolved(bool allowed) override { answer_ = allowed ? "allowed" : "refused"; }

  private:
    std::string& answer_;
};

TEST_F(Policies, SocketsAskTheMasterPortAndThenTheirOwn) {
    TestServer master, own;
    auto reply = [](const std::string& content) { return policy(content) + '\0'; };
    auto grant = [](const std::string& ports) {
        return "<allow-access-from domain='a.localhost' to-ports='" + ports + "'/>";
    };
    const std::string port = std::to_string(own.port);
    const struct {
        std::string ofMaster, ofOwn;
        const char* answer;
    } cases[] = {
        {reply(grant("80," + port)), "", "allowed"},
        {reply(grant("2000-2010")), "", "refused"},
        {reply(""), reply(grant("*")), "allowed"},
        {reply(siteControl("master-only")), reply(grant("*")), "refused"},
        {reply(siteControl("none") + grant("*")), reply(grant("*")), "refused"},
        {TestServer::kSilence, reply(grant("*")), "allowed"},
        {"HTTP/1.1 400 What<p>", policy(grant("*")), "refused"},  // without its end
        {"", reply(grant("*") + std::string(30000, ' ')), "refused"},
    };
    for (const auto& [ofMaster, ofOwn, expected] : cases) {
        master.set("socket", ofMaster);
        own.set("socket", ofOwn);
        play("");
        player->policyFileManager->masterSocketPort = master.port;
        std::string answer;
        checkLoadRequest(std::make_unique<SocketRequest>(*player, own.port, answer));
        host::stepUntil([](void* text) { return !static_cast<std::string*>(text)->empty(); }, &answer, 20000);
        EXPECT_EQ(answer, expected) << ofMaster << ofOwn.substr(0, 200);
    }
    EXPECT_EQ(master.requestsFor("socket").at(0), std::string("<policy-file-request/>") + '\0');
}

}  // namespace
