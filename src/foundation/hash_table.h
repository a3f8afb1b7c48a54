#pragma once

#include <cstdint>

// A chained hash table from machine words (numbers or plain addresses) to machine words.
//
// A subclass gives keys another meaning by overriding hash, equals and freeEntry. Its destructor must call
// removeAll(): the base class's comes too late for its freeEntry. The table lives in plain memory, so a
// collected object in it is not kept alive.
class HashTable {
  public:
    using Word = uintptr_t;

    explicit HashTable(uint32_t buckets, uint8_t flags = 0);
    virtual ~HashTable();
    HashTable(const HashTable&) = delete;
    HashTable& operator=(const HashTable&) = delete;

    // Replaces the value of an equal key; freeEntry then gets the old value with the key that is not needed.
    void insert(Word key, Word value);
    bool lookup(Word key, Word* value = nullptr) const;
    void remove(Word key);
    void removeAll();

    // Calls visit(value, context) in the order of the buckets. The callback may remove the entry it is given,
    // and must not change the table otherwise.
    void forEach(void (*visit)(Word value, void* context), void* context);
    uint32_t count() const { return entryCount_; }

  protected:
    virtual uint32_t hash(Word key) const;
    virtual bool equals(Word a, Word b) const;
    virtual void freeEntry(Word key, Word value);  // an entry leaves the table

    const uint8_t flags;  // for subclasses

  private:
    struct Node {
        Node* next;
        Word key, value;
    };

    Node** find(Word key) const;
    void grow();

    Node** buckets_;
    uint32_t bucketCount_, entryCount_ = 0;
};

// Keys are NUL-terminated byte texts.
class StringHashTable : public HashTable {
  public:
    enum Flags : uint8_t {
        kCaseSensitive = 1,  // else A to Z match a to z
        kOwnsKeys = 2,       // keys come from copyString and are freed by the table
    };

    explicit StringHashTable(uint32_t buckets, uint8_t flags = 0) : HashTable(buckets, flags) {}
    ~StringHashTable() override { removeAll(); }

  protected:
    uint32_t hash(Word key) const override;
    bool equals(Word a, Word b) const override;
    void freeEntry(Word key, Word value) override;
};

// Keys are byte records that begin with their own length in bytes as a u32. They are made with new char[] and
// belong to the table.
class ByteKeyTable : public HashTable {
  public:
    using HashTable::HashTable;
    ~ByteKeyTable() override { removeAll(); }

  protected:
    uint32_t hash(Word key) const override;
    bool equals(Word a, Word b) const override;
    void freeEntry(Word key, Word value) override;
};
