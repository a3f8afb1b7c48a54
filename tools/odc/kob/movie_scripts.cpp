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

Node* findMember(const Node& owner, const std::string& name) {
    for (const NodePtr& member : owner.kids) {
        if (member->kind == Kind::Declare && member->kids[0]->text == name) return member->kids[0].get();
        if (member->kind == Kind::Var && std::ranges::count(member->names, name)) return member.get();
    }
    return nullptr;
}

Node* addMethod(NodePtr function, Node* owner) {
    const int line = function->line;
    return owner->kids.emplace_back(makeNode(Kind::Declare, line, "", std::move(function)))->kids[0].get();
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
    std::ranges::replace_if(
        prefix_, [](unsigned char c) { return !std::isalnum(c); }, '_');
}

void MovieScripts::addFrame(int id, size_t frame, NodePtr script) {
    for (NodePtr& statement : script->kids)
        if (belongsToNoFrame(*statement)) text_.tree->kids.push_back(std::move(statement));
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

Bytes MovieScripts::compile() {
    files_.push_back(std::move(text_));
    for (auto& [id, timeline] : timelines_)
        if (!timeline.frames.empty()) addFrames(&timeline, classOf(id, timeline));
    Program program(std::move(files_), {Options::kMovie, debug});
    return writeProgram(&program);
}

Node* MovieScripts::findClass(const std::string& dottedName) {
    for (const SourceFile& file : files_) {
        for (const NodePtr& outer : file.tree->kids) {
            if (outer->kind == Kind::Class && outer->text == dottedName) return outer.get();
            if (outer->kind != Kind::Package) continue;
            for (const NodePtr& inner : outer->kids)
                if (inner->kind == Kind::Class &&
                    dottedName == (outer->text.empty() ? "" : outer->text + ".") + inner->text)
                    return inner.get();
        }
    }
    return nullptr;
}

Node* MovieScripts::classOf(int id, const Timeline& timeline) {
    if (links_.contains(id)) {
        Node* const linked = findClass(links_[id]);
        if (!linked) throw Error(timeline.linkLine, "frames with script need a class of this movie");
        return linked;
    }
    const int line = timeline.frames[0].second->line;
    links_[id] = prefix_ + timeline.name;
    Node& made = *files_.back().tree->kids.emplace_back(makeNode(Kind::Class, line, links_[id]));
    made.type = makeNode(Kind::Name, line, "zindo.display.MovieClip");
    made.attributes.isDynamic = true;
    return &made;
}

void MovieScripts::addFrames(Timeline* timeline, Node* owner) {
    const int line = owner->line;
    NodePtr call = makeNode(Kind::Call, line, "", makeNode(Kind::Name, line, "addFrameScript"));
    for (auto& [frame, script] : timeline->frames) {
        for (NodePtr& variable : liftVariables(script.get(), Constants::kBecomeVariables))
            if (!findMember(*owner, variable->names[0])) addPublic(std::move(variable), owner);
        for (NodePtr& statement : script->kids)
            if (statement->kind == Kind::Declare || statement->kind == Kind::Var)
                addPublic(std::move(statement), owner);
        std::erase(script->kids, nullptr);
        script->text = "frame" + std::to_string(frame + 1);
        call->kids.emplace_back(makeNode(Kind::Number, line))->number = double(frame);
        call->kids.push_back(makeNode(Kind::Name, line, script->text));
        addMethod(std::move(script), owner);
    }
    for (const std::string& instance : timeline->instances) {
        if (findMember(*owner, instance)) continue;
        NodePtr variable = makeNode(Kind::Var, line, "var", nullptr);
        variable->names = {instance};
        variable->types.resize(1);
        addPublic(std::move(variable), owner);
    }
    Node* constructor = findMember(*owner, owner->text);
    if (!constructor) constructor = addMethod(makeNode(Kind::Function, line, owner->text), owner);
    constructor->kids.push_back(makeNode(Kind::Expression, line, "", std::move(call)));
}

}  // namespace odc::kob
