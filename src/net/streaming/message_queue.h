/*
 * Keeps media messages first in, first out, together with the sum of their weights, so that
 * bytes() needs no walk: push() adds a message's weight and pop() takes it off again.
 */
#pragma once

#include <deque>

#include "net/rtmp/media_message.h"

// Messages of one kind in the order of their arrival.
class MessageQueue {
  public:
    bool empty() const { return messages_.empty(); }
    size_t size() const { return messages_.size(); }
    size_t bytes() const { return bytes_; }
    const MediaMessage& front() const { return messages_.front(); }
    const MediaMessage& operator[](size_t i) const { return messages_[i]; }
    bool isDue(int32_t time) const { return !empty() && front().timestamp - time <= 0; }

    void push(MediaMessage message) {
        bytes_ += message.weight();
        messages_.push_back(std::move(message));
    }
    // The queue must not be empty, as the front is taken unchecked.
    MediaMessage pop() {
        MediaMessage message = std::move(messages_.front());
        messages_.pop_front();
        bytes_ -= message.weight();
        return message;
    }

  private:
    std::deque<MediaMessage> messages_;
    size_t bytes_ = 0;
};
