/*
 * Finds where the action lists of a movie lie and ties these places to source lines and registers
 * for a debugger. `add` numbers the lists of a file from 0 and, in the marked build, changes their
 * bytes by that number; `write` compares both builds and turns a difference back into the number.
 */
#include "odc/debug_lists.h"

#include <algorithm>

#include "odc/writer.h"

namespace odc {

void DebugLists::add(const std::string& file, ListInformation information, Bytes* list) {
    std::vector<List>& lists = lists_[file];
    if (marks) {
        // The number is taken before the list is stored, so the first list has 0 and key 1. No key
        // is 0, so every byte differs.
        for (uint8_t& byte : *list) byte ^= keyOf(lists.size());
    }
    lists.push_back({list->size(), std::move(information)});
}

Bytes DebugLists::write(const std::string& file, const Bytes& movie, const Bytes& twin,
                        const std::string& sourceName, std::string_view source) const {
    enum Record { kFile = 0, kLine = 1, kIdentity = 3, kRegisters = 5 };
    constexpr uint32_t kVersion = 8, kFileId = 1;
    const auto found = lists_.find(file);
    if (found == lists_.end()) return {};
    Writer out;
    for (char c : {'V', 'M', 'D'}) out.u8(uint8_t(c));
    out.u8(kVersion);
    if (const auto identity = identities.find(file); identity != identities.end()) {
        out.u32(kIdentity);
        out.append(identity->second);
    }
    out.u32(kFile);
    out.u32(kFileId);
    out.u32(0);
    out.text(sourceName);
    out.text(source);

    std::vector<bool> isPlaced(found->second.size());
    for (size_t at = 0; at < movie.size(); at++) {
        const uint8_t key = movie[at] ^ twin[at];
        if (!key) continue;
        // With 300 lists, key 1 belongs to 0 and 255: the first hit takes 0, the second finds it
        // placed and takes 255.
        size_t number = size_t(key - 1);
        while (isPlaced.at(number)) number += 255;  // keys come again, in the same order
        isPlaced[number] = true;
        const List& list = found->second[number];
        for (const auto& [offset, line] : list.information.lines) {
            for (size_t field : {size_t(kLine), size_t(kFileId), size_t(line), at + offset})
                out.u32(uint32_t(field));
        }
        for (const auto& [offset, registers] : list.information.functions) {
            out.u32(kRegisters);
            out.u32(uint32_t(at + offset));
            out.u8(uint32_t(registers.size()));
            for (const auto& [name, number] : registers) {
                out.u8(uint32_t(number));
                out.text(name);
            }
        }
        // Without this jump the list's second byte would count as another list.
        at += list.size - 1;
    }
    return std::move(out.bytes);
}

}  // namespace odc
