/*
 * Compares the collector with a simple model of the same graph. Graph::change() applies each
 * random edit to the real nodes and to the global model, where a node's id is its index, and
 * check() walks both side by side from the roots. Node's destructor records its death in the
 * model, which is how a block freed too early or twice is noticed. The test runs four seeds, then
 * drops all roots, collects and counts the survivors. As the model is shared, one Graph must be
 * gone before the next is made.
 */
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

#include "memory/gc_scan.h"
#include "memory/member.h"
#include "memory/region.h"
#include "memory/root_region.h"
#include "tests/memory/collected_fixture.h"

// Random programs build and tear down graphs of all kinds of blocks while a plain model follows. Whatever the
// model can reach must be alive and unchanged; what it cannot reach must go in the end.

namespace {

// Stands for a null pointer wherever the model stores an id.
constexpr uint32_t kNone = UINT32_MAX;

class Node;

struct Atom {  // tag 1: a number cell, tag 6: a counted node
    uint32_t bits = 0;
    uint32_t word() const { return bits; }
    static Atom fromWord(uint32_t w) { return {w}; }
};
using AtomField = AtomMember<Atom, 1 << 6, 1 << 6 | 1 << 1>;

struct Record {  // scanned, without destructor
    uint32_t id;
    Member<Node> node;
    Member<Record> next;
};

struct ModelNode {
    uint32_t links[2] = {kNone, kNone};  // counted
    uint32_t atom = kNone;
    uint32_t recordNode = kNone;  // behind two records
    double number = 0;            // in the atom when that names no node
    bool alive = true;
};
std::vector<ModelNode> model;

class Node : public GCRefCounted {
  public:
    explicit Node(uint32_t id) : id(id) {}
    ~Node() override {
        EXPECT_TRUE(model[id].alive) << "finalized twice: " << id;
        model[id].alive = false;
    }

    uint32_t id;
    Member<Node> links[2];
    AtomField atom;
    Member<Record> record;
    char padding[40] = {};
};

struct GraphRoots : GCRootRegion {
    explicit GraphRoots(GC* gc) : GCRootRegion(gc) {}
    Node* nodes[64] = {};
};

class Graph {
  public:
    explicit Graph(uint32_t seed)
        : random_(seed), roots_(new GraphRoots(&gc)), rootIds_(std::size(roots_->nodes), kNone) {
        model.clear();
    }
    // The roots go first, while the collector they were registered with still exists; gc is a
    // member and is destroyed after this body.
    ~Graph() { delete roots_; }

    void run(uint32_t operations) {
        // The three intervals differ, so reaping and stepping meet the graph in changing states. A
        // check comes before the reaping of the same round; damage done by that reaping shows at a
        // later check.
        for (uint32_t i = 0; i < operations; ++i) {
            change();
            if (i % 1024 == 0) check();
            if (i % 256 == 0) gc.reapZeroCountTable();
            if (i % 300 == 0) gc.step();
        }
        check();
    }

    uint32_t alive() const {
        uint32_t n = 0;
        for (const ModelNode& m : model) n += m.alive;
        return n;
    }

    void dropAll() {
        for (uint32_t i = 0; i < rootIds_.size(); ++i) setRoot(i, nullptr);
    }

    GC gc;

  private:
    // A number from 0 to n - 1; n must not be 0.
    uint32_t below(uint32_t n) { return std::uniform_int_distribution<uint32_t>(0, n - 1)(random_); }

    void setRoot(uint32_t i, Node* node) {
        roots_->nodes[i] = node;
        rootIds_[i] = node ? node->id : kNone;
    }

    Node* make() {
        // The id is the index of the entry added next, so the model has a place for the node
        // before its constructor runs.
        auto id = static_cast<uint32_t>(model.size());
        model.emplace_back();
        return gcNew<Node>(&gc, below(8) ? 0 : below(3000), id);
    }

    // A node reached by a random walk.
    Node* some() {
        // Takes up to 11 steps. Where the chosen link is null the walk goes on through the two
        // records, and it stops at the last node it could reach. The result is null only if the
        // chosen root is empty.
        Node* node = roots_->nodes[below(rootIds_.size())];
        for (uint32_t steps = below(12); node && steps; --steps) {
            Node* next = node->links[below(2)];
            if (!next && node->record) next = node->record->next->node;
            if (!next) break;
            node = next;
        }
        return node;
    }

    __attribute__((noinline)) void change() {
        Node* at = some();
        // Starts a new graph when the root was empty, and otherwise once in 200 times. It may
        // replace a root in use and so let go of everything behind it.
        if (!at || below(200) == 0) return setRoot(below(rootIds_.size()), make());
        ModelNode& m = model[at->id];
        switch (below(10)) {
            case 0:
            case 1:
            case 2:
            case 3: {
                Node* fresh = make();
                // Inserts the new node between this one and its former target. The new node takes
                // over the old link before that link is overwritten, so the target is never
                // without a reference. The model is indexed afresh here because make() may have
                // moved the vector, which leaves m dangling.
                uint32_t i = below(2);
                fresh->links[0] = at->links[i];
                model[fresh->id].links[0] = model[at->id].links[i];
                at->links[i] = fresh;
                model[at->id].links[i] = fresh->id;
                break;
            }
            case 4: {
                uint32_t i = below(2);
                // The target may be this very node or one that leads to it, so cycles arise that
                // reference counts alone cannot free.
                Node* other = below(3) ? some() : nullptr;
                at->links[i] = other;
                m.links[i] = other ? other->id : kNone;
                break;
            }
            case 5: {
                auto* cell = static_cast<double*>(gc.allocFixed<8, 0>());
                *cell = m.number = below(1 << 30) + 0.5;
                at->atom = Atom{toWord(cell) | 1};
                m.atom = kNone;
                break;
            }
            case 6: {
                Node* other = some();
                // Without a target the whole word is 0, with no tag, and check() then expects
                // kNone.
                at->atom = Atom{other ? toWord(other) | 6 : 0};
                m.atom = other ? other->id : kNone;
                m.number = 0;
                break;
            }
            case 7: {
                Node* other = some();
                // Until the outer record is made, nothing but this local variable refers to the
                // inner one. The node sits in the inner record, so it is found only by following
                // both.
                auto* inner = gcNew<Record>(&gc, 0, at->id, other, nullptr);
                at->record = gcNew<Record>(&gc, 0, at->id, nullptr, inner);
                m.recordNode = other ? other->id : kNone;
                break;
            }
            case 8: {
                // One block in forty may be up to 200,000 bytes, the others are under 200. Half
                // are freed at once and the rest are left to the collector, which varies the
                // memory that later nodes are given.
                void* scratch = gc.alloc(below(40) ? below(200) : below(200000), below(4));
                if (below(2)) GC::free(scratch);
                auto* cell = gc.allocFixed<8, 0>();
                GC::free(cell);
                break;
            }
            case 9:
                setRoot(below(rootIds_.size()), below(2) ? at : nullptr);
                break;
        }
    }

    void check() {
        std::vector<bool> seen(model.size());
        std::vector<Node*> queue;
        auto visit = [&](Node* node, uint32_t id) {
            // A failed ASSERT leaves just this lambda, which is why the loop below asks for
            // HasFatalFailure() itself. The seen flags end the walk on cycles.
            ASSERT_EQ(node ? node->id : kNone, id);
            if (!node || seen[id]) return;
            seen[id] = true;
            ASSERT_TRUE(model[id].alive) << id;
            queue.push_back(node);
        };
        for (uint32_t i = 0; i < rootIds_.size(); ++i) visit(roots_->nodes[i], rootIds_[i]);
        while (!queue.empty() && !testing::Test::HasFatalFailure()) {
            Node* node = queue.back();
            queue.pop_back();
            const ModelNode& m = model[node->id];
            for (int i : {0, 1}) visit(node->links[i], m.links[i]);
            uint32_t atom = node->atom.get().word();
            if ((atom & 7) == 1) {
                // Exact comparison is right: the cell and the model were given the same value.
                ASSERT_EQ(*payload<double>(atom), m.number);
            } else {
                visit(payload<Node>(atom), m.atom);
            }
            if (node->record) {
                ASSERT_EQ(node->record->id, node->id);
                ASSERT_EQ(node->record->next->id, node->id);
                visit(node->record->next->node, m.recordNode);
            }
        }
    }

    std::mt19937 random_;
    GraphRoots* roots_;
    std::vector<uint32_t> rootIds_;
};

// Whether the lower half of some 64-bit pointer on the stack happens to equal the address of a block. The
// collector must take it for a reference, and one keeps whatever hangs together with it.
bool addressesCoincide(const GC& gc) {
    bool found = false;
    gc_scan::visitStack([&](const void* start, const void* end) GC_READS_ALL {
        // Rounds the start up to a multiple of 8, for example 0x1003 to 0x1008; the loop then
        // reads whole words only.
        auto* word =
            reinterpret_cast<const uint64_t*>((reinterpret_cast<uintptr_t>(start) + 7) & ~uintptr_t{7});
        for (; word + 1 <= end; ++word) {
            // Words with an empty upper half are passed over, since only the lower half of a
            // longer pointer is in question. The range handed on covers just those first 32 bits.
            if (*word >> 32)
                gc_scan::eachTarget(&gc, word, reinterpret_cast<const uint32_t*>(word) + 1,
                                    [&](GCPage*, uint32_t) { found = true; });
        }
    });
    return found;
}

TEST(RandomGraph, WhatTheModelReachesLivesAndTheRestGoes) {
    constexpr uint32_t kMovedPages = 8192;
    int moves = 0;
    for (uint32_t seed = 1; seed <= 4; ++seed) {
        SCOPED_TRACE(seed);
        // Not on the stack: the collector would take the generator's random words for addresses.
        auto graph = std::make_unique<Graph>(seed);
        away([&] { graph->run(60000); });
        if (HasFatalFailure()) return;
        away([&] { graph->dropAll(); });
        if (addressesCoincide(graph->gc)) {  // once more, at other addresses
            // Allows seven repeats over all seeds. The old graph is released first, then pages are
            // taken and kept so that the next heap lies elsewhere; --seed cancels the loop's
            // increment and the same program runs again.
            ASSERT_LT(++moves, 8);
            graph.reset();
            ASSERT_TRUE(region::takePages(region::Zone::kCollected, kMovedPages, false));
            --seed;
            continue;
        }
        graph->gc.collect();
        // One node in fifty may remain, as a stray word can still hold a few. The count below
        // proves that the run did real work: four of ten changes make a node, about 24,000 in
        // 60,000 operations.
        EXPECT_LE(graph->alive(), model.size() / 50) << "of " << model.size();
        EXPECT_GT(model.size(), 20000u);
    }
}

}  // namespace
