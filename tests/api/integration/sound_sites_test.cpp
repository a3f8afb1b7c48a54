/*
 * Plays small movies that fetch sounds and guest movies from other hosts, and compares what their
 * scripts trace with what the site rules let them read. The first test plays one MP3 from several
 * places and tries to read its tag, its samples and the mixer's spectrum. The second lets a page
 * and a guest compare the Microphone and Camera objects that each of them got.
 */
#include "tests/api/integration/od3_movies.h"
#include "tests/media/sound/sounds.h"

namespace {

using SoundSites = Od3Movies;

TEST_F(SoundSites, AFileOfAnotherSitePlaysButIsReadOnlyUnderAPolicyFile) {
    const Bytes file = encodeMp3(music(44100), 44100, "--add-id3v2 --tt Song");
    for (const char* place : {"a/s.mp3", "b/s.mp3", "c/s.mp3"})
        serve(place, std::string(file.begin(), file.end()));
    // Only c names a.localhost in a policy file, so b's copy can be heard but not read.
    serve("c/crossdomain.xml", policy(R"(<allow-access-from domain="a.localhost"/>)"));
    redirect("a/away.mp3", "$b/s.mp3");
    // Four sounds play one after the other, each waiting for a peak so that the mixer has
    // something to show. The redirect to b gives 2122 and b itself 2123 for the tag, the samples
    // and the spectrum, and the spectrum stays closed right after stop(). The page's own file and
    // c's give the title, 3 frames and the spectrum.
    EXPECT_EQ(playOd3(R"(
        function listen(url:String, checksPolicyFile:Boolean):void {
            steps.push(function():void {
                var sound:Sound = new Sound();
                sound.checkPolicyFile = checksPolicyFile;
                sound.loadSound(new URLRequest(url));
                var channel:SoundChannel = sound.start(0, 99);
                addEventListener("enterFrame", function(e:Event):void {
                    if (!channel.leftPeak) return;
                    removeEventListener("enterFrame", arguments.callee);
                    ids(function() { return sound.id3.songname; }, function() { return sound.extract(new ByteArray(), 3); },
                        function() { SoundMixer.getSpectrum(new ByteArray()); return "seen"; }, SoundMixer.areSoundsInaccessible);
                    channel.stop();  // what is still in the buffer keeps its owner
                    ids(function() { SoundMixer.getSpectrum(new ByteArray()); return "seen"; });
                    next();
                });
            });
        }
        listen("s.mp3", false); listen("away.mp3", false); listen("$b/s.mp3", true); listen("$c/s.mp3", true);)"),
              "Song 3 seen false\nseen\n2122 2122 2122 false\n2122\n2123 2123 2123 false\n2123\n"
              "Song 3 seen false\nseen\n");
}

// What one records the other could hear.
TEST_F(SoundSites, ShareMicrophonesAndCamerasWhereBothLetEachOtherIn) {
    host::setAudioInputs({"Desk"});
    host::setCameras({"Desk"});
    const std::string lets = "Security.allowDomain('*');";
    for (const bool isPageOpen : {false, true}) {
        for (const bool isGuestOpen : {false, true}) {
            serve("b/guest.zmv", od3((isGuestOpen ? lets : "") + R"(
                var microphone:Microphone = Microphone.get(), camera:Camera = Camera.get();
                loaderInfo.sharedEvents.addEventListener("ask", function(e:*):void { e.answer(microphone, camera); });)"));
            // The guest hands over its objects and the page's own class compares them, so true
            // means that both hold the same one.
            EXPECT_EQ(playOd3((isPageOpen ? lets : "") + R"(
                class Ask extends Event {
                    public function Ask() { super("ask"); }
                    public function answer(m:Microphone, c:Camera):void { trace(m == Microphone.get(), c == Camera.get()); }
                }
                Microphone.get(); Camera.get();
                load("$b/guest.zmv", function(loader:Loader):void { loader.contentLoaderInfo.sharedEvents.dispatchEvent(new Ask()); });)"),
                      isPageOpen && isGuestOpen ? "true true\n" : "false false\n")
                << isPageOpen << isGuestOpen;
        }
    }
    host::setAudioInputs({});
    host::setCameras({});
}

}  // namespace
