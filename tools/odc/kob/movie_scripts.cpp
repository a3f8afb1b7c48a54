/*
 * Sorts the scripts of a movie by timeline, rewrites their trees into members of classes and
 * compiles these together with the other files. The functions that add something only fill
 * `text_`, `files_` and `timelines_`; compile() does the rest and moves the sources away, so it
 * can run once. It finds or makes the class of each timeline, puts bases before derived classes,
 * and moves the declarations into all the classes before one of them gets its frame methods. Both
 * passes look at what the bases hold, so their order matters.
 */
#include "odc/kob/movie_scripts.h"

#include <algorithm>
#include <cctype>

#include "odc/kob/tree.h"

namespace odc::kob {
namespace {

using Kind = NodeKind;

bool belongsToNoFrame(const Node& node) {
    return node.kind == Kind::Package || node.kind == Kind::Class || node.kind == Kind::Interface ||
           node.kind == Kind::Import || node.kind == Kind::Use || node.kind == Kind::Namespace;
}

// The statement that declares it.
Node* findMember(const Node& owner, const std::string& name) {
    for (const NodePtr& member : owner.kids) {
        if (member->kind == Kind::Declare && member->kids[0]->text == name) return member.get();
        if (member->kind == Kind::Var && std::ranges::count(member->names, name)) return member.get();
    }
    return nullptr;
}

// The bases come nearest first, so the nearest usable declaration wins. A static or private one is
// passed over, since a derived class does not inherit it, and the search goes on in the next base.
const Node* findInherited(const std::vector<const Node*>& bases, const std::string& name) {
    for (const Node* base : bases) {
        const Node* const member = findMember(*base, name);
        if (member && !member->attributes.isStatic && member->attributes.access != "private") return member;
    }
    return nullptr;
}

Node* addMethod(NodePtr function, Node* owner) {
    // Read first, because the next statement moves the function away.
    const int line = function->line;
    return owner->kids.emplace_back(makeNode(Kind::Declare, line, "", std::move(function))).get();
}

void addPublic(NodePtr member, Node* owner) {
    if (member->attributes.access.empty()) member->attributes.access = "public";
    owner->kids.push_back(std::move(member));
}

}  // namespace

MovieScripts::MovieScripts(const std::string& sourceName, const std::string& movieName)
    : text_{sourceName, makeNode(Kind::Function, 0), true},
      prefix_(sourceName.substr(0, sourceName.rfind('.')) + "_" +
              (movieName.empty() ? "" : movieName + "_")) {
    // The prefix must fit into a class name: "my-game.x" with the movie "intro" gives
    // "my_game_intro_".
    std::ranges::replace_if(
        prefix_, [](unsigned char c) { return !std::isalnum(c); }, '_');
}

void MovieScripts::addFrame(int id, size_t frame, NodePtr script) {
    for (NodePtr& statement : script->kids)
        if (belongsToNoFrame(*statement)) text_.tree->kids.push_back(std::move(statement));
    // The statements moved out above have left null pointers. A frame that held nothing but
    // imports or classes ends up empty and is not recorded, so it does not cause a class to be
    // made.
    std::erase_if(script->kids,
                  [](const NodePtr& kid) { return !kid || (kid->kind == Kind::Block && kid->kids.empty()); });
    if (!script->kids.empty()) timelines_[id].frames.emplace_back(frame, std::move(script));
}

void MovieScripts::link(int id, const std::string& className, int line) {
    links_[id] = className;
    timelines_[id].linkLine = line;
}

void MovieScripts::addStart(NodePtr script) {
    std::ranges::move(script->kids, std::back_inserter(text_.tree->kids));
}

Bytes MovieScripts::compile(const std::string& mark) {
    // This has to go in last, because classOf puts the classes it makes into `files_.back()`.
    files_.push_back(std::move(text_));
    std::vector<Owned> all;
    for (auto& [id, timeline] : timelines_)
        if (Node* const owner = classOf(id, timeline, mark))
            all.push_back({&timeline, owner, basesOf(*owner)});
    // A base has fewer bases than a class derived from it, so it comes first. When addMembers asks
    // what a derived class inherits, the base then already has the variables and functions of its
    // own frames.
    std::ranges::stable_sort(all, {}, [](const Owned& owned) { return owned.bases.size(); });
    for (const Owned& owned : all) addMembers(owned);
    for (const Owned& owned : all) addFrames(owned, all);
    Program program(std::move(files_), {Options::kMovie, debug});
    return writeProgram(&program);
}

// The class C in the package a.b answers to "a.b.C", and to plain "C" only with `inAnyPackage`.
// The first match in the order of the files wins.
Node* MovieScripts::findClass(const std::string& dottedName, bool inAnyPackage) {
    for (const SourceFile& file : files_) {
        for (const NodePtr& outer : file.tree->kids) {
            if (outer->kind == Kind::Class && outer->text == dottedName) return outer.get();
            if (outer->kind != Kind::Package) continue;
            for (const NodePtr& inner : outer->kids)
                if (inner->kind == Kind::Class &&
                    ((inAnyPackage && dottedName == inner->text) ||
                     dottedName == (outer->text.empty() ? "" : outer->text + ".") + inner->text))
                    return inner.get();
        }
    }
    return nullptr;
}

std::vector<const Node*> MovieScripts::basesOf(const Node& derived) {
    std::vector<const Node*> bases;
    for (const Node* at = &derived; at->type; bases.push_back(at)) {
        // Imports are not consulted: the name is tried as written, then as that of a class in any
        // package. The chain ends at a base that these files do not define, and the test for
        // repeats keeps classes that extend each other from looping forever.
        const Node* const named = findClass(at->type->text);
        at = named ? named : findClass(at->type->text, true);
        if (!at || at == &derived || std::ranges::count(bases, at)) break;
    }
    return bases;
}

// Null when it needs none.
Node* MovieScripts::classOf(int id, const Timeline& timeline, const std::string& mark) {
    if (links_.contains(id)) {
        Node* const linked = findClass(links_[id]);
        // Without script there is nothing to put into the class, so a link to one that these files
        // lack is accepted and null returned.
        if (!linked && !timeline.frames.empty())
            throw Error(timeline.linkLine, "frames with script need a class of this movie");
        return linked;
    }
    if (timeline.frames.empty()) return nullptr;
    const int line = timeline.frames[0].second->line;
    // Stored as a link too, so that links() tells the caller which class the timeline got.
    links_[id] = prefix_ + timeline.name + "_" + mark;
    Node& made = *files_.back().tree->kids.emplace_back(makeNode(Kind::Class, line, links_[id]));
    made.type = makeNode(Kind::Name, line, "zindo.display.MovieClip");
    made.attributes.isDynamic = true;
    return &made;
}

// What a base has already is not declared again; a function takes the place of the base's.
void MovieScripts::addMembers(const Owned& owned) {
    const auto& [timeline, owner, bases] = owned;
    for (auto& [frame, script] : timeline->frames) {
        for (NodePtr& variable : liftVariables(script.get(), Constants::kBecomeVariables)) {
            const std::string& name = variable->names[0];
            // Frames may declare the same variable again; the first declaration makes the member
            // and later ones are dropped.
            if (!findMember(*owner, name) && !findInherited(bases, name))
                addPublic(std::move(variable), owner);
        }
        for (NodePtr& statement : script->kids) {
            if (statement->kind != Kind::Declare && statement->kind != Kind::Var) continue;
            const Node* const inherited =
                statement->kind == Kind::Declare ? findInherited(bases, statement->kids[0]->text) : nullptr;
            if (inherited && inherited->kind == Kind::Declare) {
                const std::string& access = inherited->attributes.access;
                // An override takes the access of the function it replaces, whatever the script
                // says. "internal" must be spelled out here, since addPublic would turn an empty
                // access into "public".
                statement->attributes.access = access.empty() ? "internal" : access;
                statement->attributes.isOverride = true;
            }
            addPublic(std::move(statement), owner);
        }
        std::erase(script->kids, nullptr);
    }
    // A frame that held only declarations needs no method, and addFrames must not count it among
    // the frames of a base.
    std::erase_if(timeline->frames, [](const auto& frame) { return frame.second->kids.empty(); });
    for (const std::string& instance : timeline->instances) {
        // Instances come after the script, so a variable that the script or a base declares,
        // perhaps with a type, is kept.
        if (findMember(*owner, instance) || findInherited(bases, instance)) continue;
        NodePtr variable = makeNode(Kind::Var, owner->line, "var", nullptr);
        variable->names = {instance};
        variable->types.resize(1);
        addPublic(std::move(variable), owner);
    }
}

// The constructor of a base has given the clip the scripts of its own frames, which this clip does not have.
void MovieScripts::addFrames(const Owned& owned, const std::vector<Owned>& all) {
    const auto& [timeline, owner, bases] = owned;
    const int line = owner->line;
    std::map<size_t, NodePtr> scripts;
    // Frames of the bases start as null and the clip's own replace them below. With base scripts
    // in frames 0 and 2 and an own one in 0, the call becomes addFrameScript(0, private::frame1,
    // 2, null). Only the frame numbers are read, as the scripts of a base may have been moved away
    // by now.
    for (const Owned& other : all) {
        if (!std::ranges::count(bases, other.owner)) continue;
        for (const auto& [frame, script] : other.timeline->frames)
            scripts[frame] = makeNode(Kind::Constant, line, "null");
    }
    for (auto& [frame, script] : timeline->frames) {
        script->text = "frame" + std::to_string(frame + 1);
        NodePtr& name = scripts[frame] = makeNode(Kind::Name, line, script->text);
        // Names the method of this very class, since a base may have a private "frame1" as well.
        name->qualifier = makeNode(Kind::Name, line, "private");
        addMethod(std::move(script), owner)->attributes.access = "private";
    }
    if (scripts.empty()) return;
    NodePtr call = makeNode(Kind::Call, line, "", makeNode(Kind::Name, line, "addFrameScript"));
    for (auto& [frame, script] : scripts) {
        call->kids.emplace_back(makeNode(Kind::Number, line))->number = double(frame);
        call->kids.push_back(std::move(script));
    }
    Node* constructor = findMember(*owner, owner->text);
    if (!constructor) constructor = addMethod(makeNode(Kind::Function, line, owner->text), owner);
    // Goes behind the constructor's own statements, so a call of the base's constructor written
    // there comes first and cannot undo the nulls.
    constructor->kids[0]->kids.push_back(makeNode(Kind::Expression, line, "", std::move(call)));
}

}  // namespace odc::kob
