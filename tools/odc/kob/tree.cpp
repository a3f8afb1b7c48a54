/*
 * Walks the syntax tree to find which names a function uses, and to lift variable declarations out
 * of a block. visitBelow() is the common walk, and it does not enter nodes that have code of their
 * own. freeNames() and addUsedName() call each other to carry the needs of nested functions
 * outward. liftVariables() changes the tree in place and hands the declarations to the caller.
 */
#include "odc/kob/tree.h"

#include <algorithm>

namespace odc::kob {
namespace {

using Kind = NodeKind;

bool hasOwnCode(const Node& node) {
    return node.kind == Kind::Function || node.kind == Kind::Package || node.kind == Kind::Class ||
           node.kind == Kind::Interface;
}

// A nested function counts with the names it does not declare itself, so what it needs from
// outside is also used by the function around it.
void addUsedName(const Node& node, Names* names) {
    if (node.kind == Kind::Name) names->insert(node.text);
    if (node.kind == Kind::Var) names->insert(node.names.begin(), node.names.end());
    if (node.kind == Kind::Function) names->merge(freeNames(node));
}

// Splits each declaration in two: `var a = 1, b;` adds one declaration for a and one for b, and
// leaves a block with `a = 1` in its place.
class Lifter {
  public:
    explicit Lifter(Constants constants) : constants_(constants) {}

    std::vector<NodePtr> declarations;

    void liftBelow(Node* node) {
        for (NodePtr& kid : node->kids) {
            if (!kid || hasOwnCode(*kid)) continue;
            if (kid->kind != Kind::Var) {
                liftBelow(kid.get());
            } else if (!stays(*kid)) {
                // This must come before the node is replaced: it takes the types out of the node,
                // and assignments() then takes the values.
                declare(kid.get());
                // The head of a for-in needs something to assign to, so the name alone takes the
                // place of the declaration and not a block.
                const bool isLoopVariable = node->kind == Kind::ForIn && &kid == &node->kids[0];
                kid =
                    isLoopVariable ? makeNode(Kind::Name, kid->line, kid->names[0]) : assignments(kid.get());
            }
        }
    }

  private:
    bool stays(const Node& variables) const {
        // Declarations with an access modifier or `static` are left where they are; constants are
        // lifted only when the caller wants it.
        return !variables.attributes.access.empty() || variables.attributes.isStatic ||
               (variables.text == "const" && constants_ == Constants::kStay);
    }

    void declare(Node* variables) {
        for (size_t i = 0; i < variables->names.size(); i++) {
            // A name declared twice keeps the type and attributes of its first declaration. The
            // later one still leaves its assignment.
            if (!declared_.insert(variables->names[i]).second) continue;
            Node& one = *declarations.emplace_back(makeNode(Kind::Var, variables->line, "var", nullptr));
            one.names = {variables->names[i]};
            one.types.push_back(std::move(variables->types[i]));
            one.attributes = variables->attributes;
        }
    }

    static NodePtr assignments(Node* variables) {
        const int line = variables->line;
        NodePtr block = makeNode(Kind::Block, line);
        for (size_t i = 0; i < variables->names.size(); i++) {
            // `var x;` leaves no assignment, so it does not reset x.
            if (!variables->kids[i]) continue;
            NodePtr assignment =
                makeNode(Kind::Assign, line, "", makeNode(Kind::Name, line, variables->names[i]),
                         std::move(variables->kids[i]));
            block->kids.push_back(makeNode(Kind::Expression, line, "", std::move(assignment)));
        }
        return block;
    }

    const Constants constants_;
    Names declared_;
};

}  // namespace

// Visits each node before what lies below it, but not the starting node. A function, package,
// class or interface is visited itself and not entered.
void visitBelow(const Node& node, const std::function<void(const Node&)>& visit) {
    const auto descend = [&visit](const NodePtr& kid) {
        if (!kid) return;
        visit(*kid);
        if (!hasOwnCode(*kid)) visitBelow(*kid, visit);
    };
    std::ranges::for_each(node.kids, descend);
    std::ranges::for_each(node.immediates, descend);
    descend(node.qualifier);
    if (node.kind == Kind::ApplyType) descend(node.type);
}

bool isPlainName(const Node& node) {
    // A name with a kid is worked out at run time, so its text cannot be relied on.
    return node.kind == Kind::Name && !node.qualifier && !node.isAttribute && node.kids.empty();
}

bool isPlainName(const Node& node, std::string_view name) {
    return isPlainName(node) && node.text == name;
}

const Node* lateName(const Node& node) {
    // Kid 0 of a member or index is its object, so a late name stands at 1: o[i] gives i, and o.p
    // has one kid and gives null.
    const size_t at = node.kind == Kind::Name ? 0 : 1;
    return at < node.kids.size() ? node.kids[at].get() : nullptr;
}

Names freeNames(const Node& function) {
    Names used, declared(function.names.begin(), function.names.end());
    declared.insert("arguments");
    visitBelow(function, [&](const Node& node) {
        addUsedName(node, &used);
        if (node.kind == Kind::Var) declared.insert(node.names.begin(), node.names.end());
        if (node.kind == Kind::Declare) declared.insert(node.kids[0]->text);
    });
    // Declared names are removed only after the whole walk, because a `var` also covers uses that
    // stand before it.
    std::erase_if(used, [&declared](const std::string& name) { return declared.contains(name); });
    return used;
}

// Collects the names that nested functions, `with` bodies and filter conditions use. It does not
// test where they are declared, so the result may hold names foreign to this code.
Names capturedNames(const Node& node) {
    Names names;
    visitBelow(node, [&names](const Node& inner) {
        if (inner.kind == Kind::Function) addUsedName(inner, &names);
        if (inner.kind != Kind::With && inner.kind != Kind::Filter) return;
        // The walk below leaves out its starting node, so a body or condition that is just a name
        // is added here.
        addUsedName(*inner.kids[1], &names);
        visitBelow(*inner.kids[1], [&names](const Node& used) { addUsedName(used, &names); });
    });
    return names;
}

std::vector<NodePtr> liftVariables(Node* block, Constants constants) {
    Lifter lifter(constants);
    lifter.liftBelow(block);
    return std::move(lifter.declarations);
}

}  // namespace odc::kob
