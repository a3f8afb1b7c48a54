/*
 * Measures the collector's allocation, field stores, reaping and full collection, and then the
 * edge record allocator. The groups run in turn on one script thread, and the first three share
 * one GC, so garbage left by one group is still there when the next begins. Within the collection
 * group the order matters too: lists are timed before a tree of a million objects is built and
 * again while it is alive.
 */
#include <ctime>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include "bench/measure.h"
#include "memory/edge_record_allocator.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"

// Prints nanoseconds of processor time for one operation, the median of several runs; where malloc does the
// same work, beside it.

namespace {

double now() {
    timespec t;
    // This clock counts the calling thread alone, so work done on another thread would not show.
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &t);
    return t.tv_sec * 1e9 + t.tv_nsec;
}

void keep(void* p) {
    // The empty asm takes the pointer and claims to touch memory, so the compiler must assume the
    // object is used and cannot drop the stores, or the malloc and free, around it.
    asm volatile("" ::"r"(p) : "memory");
}

template <class Body>
double nanoseconds(uint32_t operations, Body body) {
    std::vector<double> runs;
    for (int i = 0; i < 9; ++i) {
        double start = now();
        body();
        runs.push_back((now() - start) / operations);
    }
    // Nine runs put the median at index 4, so a few slow runs do not move the result.
    std::nth_element(runs.begin(), runs.begin() + runs.size() / 2, runs.end());
    return runs[runs.size() / 2];
}

template <class Body>
void measure(const char* name, uint32_t operations, Body body) {
    std::printf("%-46s %10.2f\n", name, nanoseconds(operations, body));
}

// body must do all its operations itself, while the malloc loop is written here and asks sizeOf
// for the size of operation i. For a fair ratio both have to use the same sizes.
template <class Body, class Size>
void measureBesideMalloc(const std::string& name, uint32_t operations, Body body, Size sizeOf) {
    const double theirs = nanoseconds(operations, [&] {
        for (uint32_t i = 0; i < operations; ++i) {
            void* p = std::malloc(sizeOf(i));
            keep(p);
            std::free(p);
        }
    });
    printRatio(name + ", malloc", nanoseconds(operations, body), theirs);
}

// Its base makes it reference counted, so stores into left and right also change counts. Record
// has no such base, and the two kinds of store are timed apart.
struct Node : GCRefCounted {
    Member<Node> left, right;
    uint32_t value = 0;
};

struct Record {
    Member<Record> next;
    uint32_t value = 0;
};

// What held points to stays reachable until the region is deleted, which is how the large graphs
// live from one measurement to the next.
struct Roots : GCRootRegion {
    explicit Roots(GC* gc) : GCRootRegion(gc) {}
    void* held[16] = {};
};

// Depth 0 gives one leaf, so the tree has 2^(depth + 1) - 1 nodes: 7 for depth 2 and 1,048,575 for
// depth 19.
Node* tree(GC* gc, int depth) {
    Node* n = gcNew<Node>(gc, 0);
    if (depth) {
        n->left = tree(gc, depth - 1);
        n->right = tree(gc, depth - 1);
    }
    return n;
}

// Neighbours in the graph lie anywhere in memory, as after hours of scripts.
Node* scatteredList(GC* gc, uint32_t count) {
    Roots* roots = new Roots(gc);
    auto** nodes = static_cast<Node**>(gc->alloc(count * sizeof(Node*), GC::kRecord));
    // The array is rooted before the first node is made, since a collection may start during the
    // loop and nothing else links the nodes yet.
    roots->held[0] = nodes;
    for (uint32_t i = 0; i < count; ++i) nodes[i] = gcNew<Node>(gc, 0);
    std::shuffle(nodes, nodes + count, std::mt19937(1));
    // Node i hangs on node i / 2, to the left if i is odd and to the right if even: 4 and 5 become
    // the right and left of node 2. So every node can be reached from nodes[0].
    for (uint32_t i = 1; i < count; ++i) (i & 1 ? nodes[i / 2]->left : nodes[i / 2]->right) = nodes[i];
    Node* first = nodes[0];
    GC::free(nodes);  // or a forgotten pointer on the stack has every reap search it
    delete roots;
    // With the array and its region gone, only this pointer leads to the graph, so the caller has
    // to root it at once.
    return first;
}

constexpr uint32_t kMany = 1000000;

void benchAllocation(GC* gc) {
    measureBesideMalloc(
        "number cell: take and give back", kMany,
        [&] {
            for (uint32_t i = 0; i < kMany; ++i) {
                auto* p = static_cast<double*>(gc->allocFixed<8, 0>());
                *p = i;
                keep(p);
                GC::free(p);
            }
        },
        [](uint32_t) { return sizeof(double); });
    measure("number cell: take, leave it to the collector", kMany, [&] {
        for (uint32_t i = 0; i < kMany; ++i) {
            auto* p = static_cast<double*>(gc->allocFixed<8, 0>());
            *p = i;
            keep(p);
        }
    });
    measure("record of 16 bytes", kMany, [&] {
        for (uint32_t i = 0; i < kMany; ++i) keep(gcNew<Record>(gc, 0));
    });
    measure("counted object of 40 bytes, to its end", kMany, [&] {
        for (uint32_t i = 0; i < kMany; ++i) {
            keep(gcNew<Node>(gc, 0));
            // The reap puts the end of the objects into the figure. The last 999 of a run wait for
            // the first reap of the next.
            if (i % 1000 == 0) gc->reapZeroCountTable();
        }
    });
    // Sizes climb from 8 to 8 + 492 = 500 and start again.
    const auto anySize = [](uint32_t i) { return 8 + i % 493; };
    measureBesideMalloc(
        "alloc and free of a size not known, 8 to 500", kMany,
        [&] {
            for (uint32_t i = 0; i < kMany; ++i) GC::free(gc->alloc(anySize(i), GC::kRecord));
        },
        anySize);
    measureBesideMalloc(
        "alloc and free of 20,000 bytes", kMany / 100,
        [&] {
            for (uint32_t i = 0; i < kMany / 100; ++i) GC::free(gc->alloc(20000, 0));
        },
        [](uint32_t) { return 20000; });
}

void benchBarriers(GC* gc) {
    Record* record = gcNew<Record>(gc, 0);
    Record* other = gcNew<Record>(gc, 0);
    measure("store into a field", kMany, [&] {
        for (uint32_t i = 0; i < kMany; ++i) {
            record->next = i & 1 ? other : record;
            keep(record);
        }
    });
    Node* node = gcNew<Node>(gc, 0);
    Node* targets[2] = {gcNew<Node>(gc, 0), gcNew<Node>(gc, 0)};
    measure("store into a counted field, counts to zero", kMany, [&] {
        // Only this field counts the targets, so each store after the first takes one from 1 to 0
        // and the other from 0 to 1.
        for (uint32_t i = 0; i < kMany; ++i) node->left = targets[i & 1];
    });
    // holder keeps one count on each target, so the same stores now move the counts between 1 and
    // 2.
    Node* holder = gcNew<Node>(gc, 0);
    holder->left = targets[0];
    holder->right = targets[1];
    measure("store into a counted field", kMany, [&] {
        for (uint32_t i = 0; i < kMany; ++i) node->left = targets[i & 1];
    });
}

void measureLists(GC* gc, const char* name) {
    measure(name, kMany, [&] {
        auto* anchor = gcNew<Node>(gc, 0);
        for (uint32_t i = 0; i < kMany; ++i) {
            Node* n = gcNew<Node>(gc, 0);
            n->left = anchor->left;
            anchor->left = n;
            // After 1000 nodes the list is taken apart from the front, so each node in turn loses
            // its last counted reference.
            if (i % 1000 == 999) {
                while (Node* first = anchor->left) anchor->left = first->left;
            }
        }
    });
}

void benchCollections(GC* gc) {
    measureLists(gc, "list of 1000, made and dropped, empty heap");
    auto* roots = new Roots(gc);
    constexpr int kDepth = 19;
    roots->held[0] = tree(gc, kDepth);
    // 2 << 19 is 1,048,576, one more than the tree has nodes, so the figure is the time for one
    // live object.
    measure("collection, each of a million live objects", 2 << kDepth, [&] { gc->collect(); });
    auto* scattered = new Roots(gc);
    scattered->held[0] = scatteredList(gc, 2 << kDepth);
    measure("the same with a second million in random order", 4 << kDepth, [&] { gc->collect(); });
    // The scattered graph goes before the reaps are timed, so they run with the first million
    // only.
    delete scattered;
    gc->collect();
    measure("reap with a million live objects, the reap", 1, [&] {
        gcNew<Node>(gc, 0);
        gc->reapZeroCountTable();
    });
    measure("counted object made, dropped and reaped", kMany, [&] {
        for (uint32_t i = 0; i < kMany / 1000; ++i) {
            for (int k = 0; k < 1000; ++k) gcNew<Node>(gc, 0);
            gc->reapZeroCountTable();
        }
    });
    measureLists(gc, "list of 1000, made and dropped, full heap");
    delete roots;
}

void benchEdgeRecords() {
    EdgeRecordAllocator edges(40);
    std::vector<void*> out(10000);
    measure("edge record: take and give, by 10,000", kMany, [&] {
        // 100 rounds with 10,000 records out at once make the million operations.
        for (uint32_t i = 0; i < kMany / out.size(); ++i) {
            for (void*& r : out) r = edges.take();
            for (void* r : out) edges.give(r);
        }
    });
}

}  // namespace

int main() {
    runOnScriptThread([] {
        GC gc;
        benchAllocation(&gc);
        benchBarriers(&gc);
        benchCollections(&gc);
        benchEdgeRecords();
    });
}
