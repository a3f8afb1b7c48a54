#pragma once

#include "memory/unwind_scope.h"

// A list whose elements may be removed, or added, while others walk it.
//
// A removed element is not visited any more, one added during a walk is not visited by it. Lists hold their
// elements weakly: an element takes itself out when it goes away. One thread.
template <class T>
class SafeList {
    struct Node {
        T* value;
        Node* next;
    };

  public:
    // Walks the list: `SafeList<T>::Iterator it(list); while (T* value = it.next()) ...`
    // A script error that jumps out of the walk ends it.
    class Iterator final : private UnwindScope {
      public:
        explicit Iterator(SafeList& list) : list_(list), nextNode_(list.head_), outer_(list.iterators_) {
            list.iterators_ = this;
        }
        ~Iterator() override {
            Iterator** link = &list_.iterators_;
            while (*link != this) link = &(*link)->outer_;
            *link = outer_;
        }

        T* next() {
            if (!nextNode_) return nullptr;
            T* value = nextNode_->value;
            nextNode_ = nextNode_->next;
            return value;
        }

      private:
        friend class SafeList;
        SafeList& list_;
        Node* nextNode_;
        Iterator* outer_;
    };

    SafeList() = default;
    ~SafeList() { clear(); }
    SafeList(const SafeList&) = delete;
    SafeList& operator=(const SafeList&) = delete;

    bool isEmpty() const { return !head_; }
    void push(T* value) { head_ = new Node{value, head_}; }  // in front

    // The first node that holds the value, if any.
    void remove(T* value) {
        for (Node** link = &head_; *link; link = &(*link)->next) {
            if ((*link)->value == value) return unlink(link);
        }
    }

    T* pop() {  // the first element, or null
        T* value = head_ ? head_->value : nullptr;
        if (head_) unlink(&head_);
        return value;
    }

    void clear() {
        while (head_) unlink(&head_);
    }

  private:
    void unlink(Node** link) {
        Node* node = *link;
        for (Iterator* it = iterators_; it; it = it->outer_) {
            if (it->nextNode_ == node) it->nextNode_ = node->next;
        }
        *link = node->next;
        delete node;
    }

    Node* head_ = nullptr;
    Iterator* iterators_ = nullptr;
};
