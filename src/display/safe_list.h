#pragma once

#include <unordered_map>

#include "memory/unwind_scope.h"

// A list whose elements may be removed, or added, while others walk it.
//
// A removed element is not visited any more, one added during a walk is not visited by it. Lists hold their
// elements weakly: an element takes itself out when it goes away. Each is in the list once, and is removed in
// constant time. One thread.
template <class T>
class SafeList {
    struct Node {
        T* value;
        Node *previous, *next;
        uint64_t number;  // counts what has been added
    };

  public:
    // Walks the list: `SafeList<T>::Iterator it(list); while (T* value = it.next()) ...`
    // A script error that jumps out of the walk ends it.
    class Iterator final : private UnwindScope {
      public:
        explicit Iterator(SafeList& list)
            : list_(list), nextNode_(list.head_), added_(list.added_), outer_(list.iterators_) {
            list.iterators_ = this;
        }
        ~Iterator() override {
            Iterator** link = &list_.iterators_;
            while (*link != this) link = &(*link)->outer_;
            *link = outer_;
        }

        T* next() {
            if (!nextNode_ || nextNode_->number > added_) return nullptr;
            T* value = nextNode_->value;
            nextNode_ = nextNode_->next;
            return value;
        }

      private:
        friend class SafeList;
        SafeList& list_;
        Node* nextNode_;
        const uint64_t added_;
        Iterator* outer_;
    };

    SafeList() = default;
    SafeList(const SafeList&) = delete;
    SafeList& operator=(const SafeList&) = delete;

    bool isEmpty() const { return !head_; }

    void push(T* value) {  // in front
        remove(value);
        Node* node = &nodes_.emplace(value, Node{value, nullptr, head_, ++added_}).first->second;
        (head_ ? head_->previous : tail_) = node;
        head_ = node;
    }

    void append(T* value) {  // behind the others
        remove(value);
        Node* node = &nodes_.emplace(value, Node{value, tail_, nullptr, ++added_}).first->second;
        (tail_ ? tail_->next : head_) = node;
        tail_ = node;
    }

    void remove(T* value) {  // if it is there
        const auto found = nodes_.find(value);
        if (found == nodes_.end()) return;
        const Node& node = found->second;
        for (Iterator* it = iterators_; it; it = it->outer_) {
            if (it->nextNode_ == &node) it->nextNode_ = node.next;
        }
        (node.previous ? node.previous->next : head_) = node.next;
        (node.next ? node.next->previous : tail_) = node.previous;
        nodes_.erase(found);
    }

    T* pop() {  // the first element, or null
        T* value = head_ ? head_->value : nullptr;
        remove(value);
        return value;
    }

    void clear() {
        for (Iterator* it = iterators_; it; it = it->outer_) it->nextNode_ = nullptr;
        head_ = tail_ = nullptr;
        nodes_ = Nodes();
    }

  private:
    using Nodes = std::unordered_map<T*, Node>;

    Nodes nodes_;
    Node *head_ = nullptr, *tail_ = nullptr;
    uint64_t added_ = 0;
    Iterator* iterators_ = nullptr;
};
