/*
 * Maps words to words through chains of nodes that hang from an array of buckets. Lookup,
 * insertion and removal share one search, which relies on the virtual hash and equals; the two
 * must agree, since equal keys with different hashes could land in different buckets. Entries that
 * are removed or replaced pass through freeEntry, where the subclasses release keys they own.
 */
#include "foundation/hash_table.h"

#include <algorithm>
#include <cstring>

#include "foundation/strings/byte_text.h"

namespace {

// Bob Jenkins's one-at-a-time hash.
class ByteHash {
  public:
    void add(int byte) {
        h_ += uint32_t(byte);
        h_ += h_ << 10;
        h_ ^= h_ >> 6;
    }
    uint32_t finish() {
        h_ += h_ << 3;
        h_ ^= h_ >> 11;
        return h_ + (h_ << 15);
    }

  private:
    uint32_t h_ = 0;
};

const char* asText(HashTable::Word key) {
    return reinterpret_cast<const char*>(key);
}

uint32_t recordLength(HashTable::Word key) {
    uint32_t length;
    memcpy(&length, asText(key), sizeof length);
    return length;
}

}  // namespace

HashTable::HashTable(uint32_t initialBuckets, uint8_t tableFlags)
    : flags(tableFlags), bucketCount_(std::max(initialBuckets, 1u)) {
    buckets_ = new Node*[bucketCount_]();
}

HashTable::~HashTable() {
    removeAll();
    delete[] buckets_;
}

uint32_t HashTable::hash(Word key) const {
    return uint32_t(key * 0x9E3779B97F4A7C15 >> 32);  // addresses differ mostly in their middle bits
}

bool HashTable::equals(Word a, Word b) const {
    return a == b;
}

void HashTable::freeEntry(Word, Word) {}

// Returns the link that points at the match, or the null link that ends the chain. remove can thus
// unhook a node, the first one included, without knowing its predecessor.
HashTable::Node** HashTable::find(Word key) const {
    Node** link = &buckets_[hash(key) % bucketCount_];
    while (*link && !equals((*link)->key, key)) link = &(*link)->next;
    return link;
}

void HashTable::insert(Word key, Word value) {
    if (Node* node = *find(key)) {
        // The node keeps its first key; freeEntry gets the one passed in, so with kOwnsKeys the
        // duplicate is deleted and the stored text stays valid.
        Word old = node->value;
        node->value = value;
        freeEntry(key, old);
        return;
    }
    // Growing comes before the bucket is chosen, because it changes bucketCount_ and the array.
    // With 8 buckets the fourth entry reaches (8 + 1) / 2 = 4 and doubles them to 16.
    if (++entryCount_ >= (bucketCount_ + 1) / 2) grow();
    Node*& head = buckets_[hash(key) % bucketCount_];
    head = new Node{head, key, value};
}

void HashTable::grow() {
    uint32_t oldCount = bucketCount_;
    Node** old = buckets_;
    bucketCount_ *= 2;
    buckets_ = new Node*[bucketCount_]();
    for (uint32_t i = 0; i < oldCount; i++) {
        while (Node* node = old[i]) {
            old[i] = node->next;
            Node*& head = buckets_[hash(node->key) % bucketCount_];
            node->next = head;
            head = node;
        }
    }
    delete[] old;
}

bool HashTable::lookup(Word key, Word* value) const {
    const Node* node = *find(key);
    if (node && value) *value = node->value;
    return node;
}

void HashTable::remove(Word key) {
    Node** link = find(key);
    Node* node = *link;
    if (!node) return;
    *link = node->next;
    entryCount_--;
    freeEntry(node->key, node->value);
    delete node;
}

void HashTable::removeAll() {
    // Stops once the count is 0, so the second call, from the base destructor, returns at once.
    for (uint32_t i = 0; i < bucketCount_ && entryCount_; i++) {
        while (Node* node = buckets_[i]) {
            buckets_[i] = node->next;
            entryCount_--;
            freeEntry(node->key, node->value);
            delete node;
        }
    }
}

void HashTable::forEach(void (*visit)(Word value, void* context), void* context) {
    for (uint32_t i = 0; i < bucketCount_; i++) {
        for (Node *node = buckets_[i], *next; node; node = next) {
            // Read before the call, since the callback may remove and so delete this node.
            next = node->next;
            visit(node->value, context);
        }
    }
}

uint32_t StringHashTable::hash(Word key) const {
    ByteHash h;
    for (const char* s = asText(key); *s; s++) h.add(flags & kCaseSensitive ? *s : lowerAscii(*s));
    return h.finish();
}

bool StringHashTable::equals(Word a, Word b) const {
    return stringsEqual(asText(a), asText(b), flags & kCaseSensitive);
}

void StringHashTable::freeEntry(Word key, Word) {
    if (flags & kOwnsKeys) delete[] asText(key);
}

uint32_t ByteKeyTable::hash(Word key) const {
    ByteHash h;
    for (const char *s = asText(key), *end = s + recordLength(key); s < end; s++) h.add(*s);
    return h.finish();
}

bool ByteKeyTable::equals(Word a, Word b) const {
    // Lengths are compared first: when they are equal, the second memcmp stays within both
    // records.
    return memcmp(asText(a), asText(b), sizeof(uint32_t)) == 0 &&
           memcmp(asText(a), asText(b), recordLength(a)) == 0;
}

void ByteKeyTable::freeEntry(Word key, Word) {
    delete[] asText(key);
}
