/*
 * Places objects straight through the display list and tells the resulting tree as one text, so
 * that a test can compare whole trees at once. The text comes from a walk along the siblings that
 * calls itself for what a child holds and checks the parent links on the way. A movie has to be
 * shown first, since the root is taken from the player.
 */
#pragma once

#include <string>

#include "display/display_list.h"
#include "display/placement_record.h"
#include "player/movie/character.h"
#include "tests/player/core/test_player.h"
#include "vm1/ork1_machine.h"

// Movies whose display objects are told by their depths, names and places.
class DisplayTest : public PlayerTest {
  protected:
    std::string nameOf(const DisplayObject& object) { return player->ork1->toCString(object.name).get(); }

    // "depth name x" for each child, what is in it in brackets.
    std::string tree(const DisplayObject& object) {
        std::string text;
        for (const DisplayObject* c = object.firstChild; c; c = c->nextSibling) {
            EXPECT_EQ(c->parent, &object);
            if (!text.empty()) text += ", ";
            text += std::to_string(c->depth) + " " +
                    (c->name.get().isUndefined() ? "c" + std::to_string(c->character->id) : nameOf(*c));
            // Left out at 0; a tx of 600 gives x30.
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
};
