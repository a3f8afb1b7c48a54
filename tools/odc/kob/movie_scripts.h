// The OD3 code of one movie. Script that stands in frames becomes part of the class of its timeline:
// variables and functions are public members, and the statements of each frame a method that the constructor
// gives to addFrameScript. A timeline that has such script and no class gets one.
#pragma once

#include "odc/kob/program.h"

namespace odc::kob {

class MovieScripts {
  public:
    // `movieName` is empty for the first movie of a source.
    MovieScripts(const std::string& sourceName, const std::string& movieName);

    bool debug = false;

    // A timeline goes by the id of its character; 0 is the main one.
    void nameClip(int id, const std::string& name) { timelines_[id].name = "Timeline_" + name; }
    void addFrame(int id, size_t frame, NodePtr script);
    void addInstance(int id, const std::string& name) { timelines_[id].instances.push_back(name); }
    void link(int id, const std::string& className, int line);
    void addStart(NodePtr script);  // runs when the movie is loaded
    void addFile(SourceFile file) { files_.push_back(std::move(file)); }

    // `mark` ends the names of the classes made here. A movie that another one loads would get those of that
    // one where the names are the same, and many sources are called "main".
    Bytes compile(const std::string& mark);
    const std::map<int, std::string>& links() const { return links_; }  // complete after compile()

  private:
    struct Timeline {
        std::string name = "MainTimeline";
        std::vector<std::pair<size_t, NodePtr>> frames;  // each a Function
        std::vector<std::string> instances;
        int linkLine = 0;
    };

    // A timeline whose class these sources define.
    struct Owned {
        Timeline* timeline;
        Node* owner;
        std::vector<const Node*> bases;  // of the class, as far as these sources tell; the nearest first
    };

    Node* findClass(const std::string& dottedName, bool inAnyPackage = false);
    Node* classOf(int id, const Timeline& timeline, const std::string& mark);
    std::vector<const Node*> basesOf(const Node& derived);
    static void addMembers(const Owned& owned);
    static void addFrames(const Owned& owned, const std::vector<Owned>& all);

    SourceFile text_;
    std::string prefix_;
    std::vector<SourceFile> files_;
    std::map<int, Timeline> timelines_;
    std::map<int, std::string> links_;
};

}  // namespace odc::kob
