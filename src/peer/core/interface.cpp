/*
 * Keeps a queue of senders for each priority and, one packet at a time, lets the first sender of
 * the highest waiting priority go.
 */
#include "peer/core/interface.h"

#include <algorithm>

namespace peer {

void PeerInterface::enqueue(std::shared_ptr<PeerSender> sender, Priority priority) {
    Queue& queue = queues_[priority];
    if (queue.members.insert(sender.get()).second) queue.senders.push_back(std::move(sender));
}

Sent PeerInterface::sendNext() {
    for (const Priority priority : kPrioritiesDownward) {
        auto& [senders, members] = queues_[priority];
        while (!senders.empty()) {
            // The sender leaves the queue but stays in members while it sends. If it enqueues
            // itself meanwhile at this priority nothing is added, and its result alone decides
            // whether it waits again.
            std::shared_ptr<PeerSender> sender = std::move(senders.front());
            senders.pop_front();
            const Sent sent = sender->sendNext(id_, priority);
            if (sent == Sent::kMore) {
                senders.push_back(std::move(sender));
                return Sent::kMore;
            }
            members.erase(sender.get());
            if (sent == Sent::kNothing) continue;
            const bool othersWait =
                std::ranges::any_of(queues_, [](const Queue& queue) { return !queue.senders.empty(); });
            return othersWait ? Sent::kMore : Sent::kLast;
        }
    }
    return Sent::kNothing;
}

}  // namespace peer
