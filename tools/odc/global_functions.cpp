/*
 * Turns calls of built-in functions into machine actions. withAction looks the callee's name up in
 * kFunctions, checks the number of arguments and moves them into an Intrinsic node named after the
 * action; makeRequest and reverseDrag then rearrange them for GetURL2 and startDrag. The Intrinsic
 * is wrapped in an Action node that notes whether a value is left. The name alone decides, so
 * nothing here asks whether the program defines a function of the same name.
 */
#include "odc/global_functions.h"

#include <algorithm>
#include <utility>

#include "odc/odc.h"

namespace odc {
namespace {

using Kind = NodeKind;

constexpr double kFirstCloneDepth = 16384;  // scripts count from here, the machine from 0

// Bits of GetURL2.
enum Request { kGet = 1, kPost = 2, kIntoClip = 0x40, kVariables = 0x80 };

struct Function {
    std::string_view name;
    size_t fewest, most;  // arguments
    std::string_view action;
    bool hasValue;
    // The flags that hold for each call of the function; makeRequest adds kGet or kPost when a
    // method is given.
    int request = 0;  // for GetURL2
};

constexpr Function kFunctions[] = {
    {"call", 1, 1, "Call", false},
    {"chr", 1, 1, "AsciiToChar", true},
    {"duplicateMovieClip", 3, 3, "CloneSprite", false},
    {"eval", 1, 1, "GetVariable", true},
    {"fscommand", 1, 2, "GetURL2", false},
    {"getTimer", 0, 0, "GetTime", true},
    {"getURL", 1, 3, "GetURL2", false},
    {"int", 1, 1, "ToInteger", true},
    {"length", 1, 1, "StringLength", true},
    {"loadMovie", 2, 3, "GetURL2", false, kIntoClip},
    {"loadMovieNum", 2, 3, "GetURL2", false},
    {"loadVariables", 2, 3, "GetURL2", false, kIntoClip | kVariables},
    {"loadVariablesNum", 2, 3, "GetURL2", false, kVariables},
    {"mbchr", 1, 1, "MBAsciiToChar", true},
    {"mblength", 1, 1, "MBStringLength", true},
    {"mbord", 1, 1, "MBCharToAscii", true},
    {"mbsubstring", 3, 3, "MBStringExtract", true},
    {"ord", 1, 1, "CharToAscii", true},
    {"random", 1, 1, "RandomNumber", true},
    {"removeMovieClip", 1, 1, "RemoveSprite", false},
    {"set", 2, 2, "SetVariable", false},
    {"startDrag", 1, 6, "StartDrag", false},
    {"stopAllSounds", 0, 0, "StopSounds", false},
    {"stopDrag", 0, 0, "EndDrag", false},
    {"substring", 3, 3, "StringExtract", true},
    {"targetPath", 1, 1, "TargetPath", true},
    {"toggleHighQuality", 0, 0, "ToggleQuality", false},
    {"trace", 1, 1, "Trace", false},
    {"unloadMovie", 1, 1, "GetURL2", false, kIntoClip},
    {"unloadMovieNum", 1, 1, "GetURL2", false},
};

// Matches the whole name, with case. The pointer leads into the constant table, so it stays valid.
const Function* functionCalled(std::string_view name) {
    const auto* found = std::ranges::find(kFunctions, name, &Function::name);
    return found == std::end(kFunctions) ? nullptr : found;
}

NodePtr number(double value, int line) {
    NodePtr node = makeNode(Kind::Number, line);
    node->number = value;
    return node;
}

NodePtr text(std::string value, int line) {
    return makeNode(Kind::String, line, std::move(value));
}

// GetURL2 takes an address and a target, and in its record how members of the clip go with the request.
void makeRequest(const Function& function, Node& action) {
    const int line = action.line;
    std::vector<NodePtr>& kids = action.kids;
    int flags = function.request;
    // An unload is a load of the empty address: unloadMovie(clip) becomes "", clip. With that
    // there are two operands, so the default target below is not added.
    if (function.name.starts_with("unload")) kids.insert(kids.begin(), text("", line));
    // The method has to be a literal, since it ends up in the constant flags and not on the stack:
    // loadVariables("a", clip, "POST") gives 0x40 | 0x80 | 2 = 0xC2.
    if (kids.size() == 3) {
        const std::string& method = kids[2]->text;
        const bool isPost = method == "POST" || method == "post";
        if (kids[2]->kind != Kind::String || (!isPost && method != "GET" && method != "get"))
            throw Error(line, std::string(function.name) + " sends with \"GET\" or \"POST\"");
        flags |= isPost ? kPost : kGet;
        kids.pop_back();
    }
    if (kids.size() == 1) kids.push_back(text("", line));
    // A level number becomes a target name, 2 being written as "_level" + 2. The sum is a node of
    // its own, so the number may be any expression.
    if (function.name.ends_with("Num"))
        kids[1] = makeNode(Kind::Binary, line, "+", text("_level", line), std::move(kids[1]));
    if (function.name == "fscommand")
        kids[0] = makeNode(Kind::Binary, line, "+", text("FSCommand:", line), std::move(kids[0]));
    action.immediates.push_back(number(flags, line));
}

// startDrag(clip, lock, left, top, right, bottom): the machine wants the bounds first, and whether there are
// any.
void reverseDrag(Node& action) {
    const int line = action.line;
    std::vector<NodePtr> given = std::exchange(action.kids, {});
    // Two arguments are the clip and the lock, six add the four bounds; three to five would leave
    // some bounds missing.
    if (given.size() > 2 && given.size() < 6) throw Error(line, "startDrag takes all four bounds or none");
    for (size_t i = 2; i < given.size(); ++i) action.kids.push_back(std::move(given[i]));
    // startDrag(c, true, 0, 0, 90, 50) becomes 0, 0, 90, 50, 1, true, c, and startDrag(c) becomes
    // 0, 0, c.
    action.kids.push_back(number(given.size() > 2, line));
    action.kids.push_back(given.size() > 1 ? std::move(given[1]) : number(0, line));
    action.kids.push_back(std::move(given[0]));
}

std::string argumentCounts(const Function& function) {
    const std::string most =
        std::to_string(function.most) + (function.most == 1 ? " argument" : " arguments");
    return function.fewest == function.most ? most : std::to_string(function.fewest) + " to " + most;
}

}  // namespace

bool isActionName(std::string_view name) {
    return functionCalled(name) != nullptr;
}

NodePtr withAction(NodePtr expression) {
    Node& call = *expression;
    // Only a bare name counts: `a.random(5)` has a Member as its callee and remains a Call.
    if (call.kind != Kind::Call || call.kids[0]->kind != Kind::Name) return expression;
    const Function* function = functionCalled(call.kids[0]->text);
    if (!function) return expression;
    const size_t count = call.kids.size() - 1;
    if (count < function->fewest || count > function->most)
        throw Error(call.line, std::string(function->name) + " takes " + argumentCounts(*function));

    NodePtr action = makeNode(Kind::Intrinsic, call.line, std::string(function->action));
    // kids[0] is the callee, so the arguments start at 1.
    std::move(call.kids.begin() + 1, call.kids.end(), std::back_inserter(action->kids));
    if (function->action == "GetURL2") makeRequest(*function, *action);
    if (function->name == "startDrag") reverseDrag(*action);
    // Depth 1 in the script becomes 16385 for the machine.
    if (function->name == "duplicateMovieClip")
        action->kids[2] = makeNode(Kind::Binary, call.line, "+", std::move(action->kids[2]),
                                   number(kFirstCloneDepth, call.line));
    NodePtr result = makeNode(Kind::Action, call.line, "", std::move(action));
    result->hasValue = function->hasValue;
    return result;
}

}  // namespace odc
