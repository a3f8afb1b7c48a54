#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "display/display_list.h"
#include "display/placement_record.h"
#include "player/movie/character.h"
#include "tests/player/core/test_player.h"

// A player with just enough of a script machine: names, objects for clips, and a run that notes what it finds
// in the queues.
class DisplayTest : public PlayerTest {
  protected:
    DisplayTest() {
        names = {""};
        nameNumbers.clear();
        ran.clear();
        ork1Hooks.makeName = [](Player&, const char* text, int) {
            auto [known, added] = nameNumbers.emplace(text, names.size());
            if (added) names.emplace_back(text);
            return Ork1Atom::fromWord(known->second << 3);
        };
        ork1Hooks.initClipClass = [](TimelineThread& clip) { note("class", clip); };
        ork1Hooks.runActions = [](Player& player, bool) {
            for (int q : {DisplayList::kInitQueue, DisplayList::kConstructQueue, DisplayList::kMainQueue}) {
                ActionQueue* queue = player.displayList.actionQueues[q];
                for (; ActionEntry* entry = queue->head; queue->popFront()) {
                    if (!entry->timeline) continue;
                    if (entry->event >= 0) {
                        note("event" + std::to_string(entry->event), *entry->timeline);
                    } else if (entry->code) {
                        note("code", *entry->timeline);
                    } else {
                        ork1Hooks.initClipClass(*entry->timeline);
                    }
                }
            }
        };
    }

    static std::string nameOf(const DisplayObject& object) { return names[object.name.get().word() >> 3]; }
    static void note(const std::string& what, const TimelineThread& clip) {
        ran += what + " " + (clip.displayObject ? nameOf(*clip.displayObject) : "gone") + ", ";
    }

    // "depth name x" for each child, what is in it in brackets.
    static std::string tree(const DisplayObject& object) {
        std::string text;
        for (const DisplayObject* c = object.firstChild; c; c = c->nextSibling) {
            EXPECT_EQ(c->parent, &object);
            if (!text.empty()) text += ", ";
            text += std::to_string(c->depth) + " " +
                    (c->name.get().isUndefined() ? "c" + std::to_string(c->character->id) : nameOf(*c));
            if (c->matrix.tx) text += " x" + std::to_string(c->matrix.tx / 20);
            if (c->firstChild) text += " [" + tree(*c) + "]";
        }
        return text;
    }

    DisplayObject& root() { return *player->rootMovie->displayObject; }
    DisplayList& list() { return player->displayList; }
    DisplayObject* place(DisplayObject& parent, Character* character, int32_t depth, uint32_t flags = 0) {
        PlacementRecord record;
        record.flags = PlacementRecord::kCharacter | flags;
        record.character = character;
        record.depth = depth;
        return list().placeCharacter(&parent, record);
    }

    static inline std::vector<std::string> names;
    static inline std::unordered_map<std::string, uint32_t> nameNumbers;
    static inline std::string ran;
};
