#pragma once

#include "vm2/core/pool.h"
#include "vm2/core/traits.h"
#include "vm2/kob/reader.h"

namespace ork2 {

// Reads a definition's metadata: visit(name, arguments) for each, with the reader at the count of its pairs
// of a key and a value. A text that is absent reads as empty.
class MetadataReader : public KobReader {
  public:
    MetadataReader(const ConstantPool& pool, uint32_t position, Toplevel* toplevel)
        : KobReader(pool, position, toplevel), pool_(pool) {}

    Text text() {
        const uint32_t index = u30();
        return index && index < pool_.strings.size() ? pool_.strings[index]->view() : Text();
    }

  private:
    const ConstantPool& pool_;
};

template <class Visit>
void forEachMetadata(MetadataPos list, Toplevel* toplevel, Visit visit) {
    if (!list) return;
    KobReader in(*list.pool, list.offset, toplevel);
    for (uint32_t count = in.count(); count; --count) {
        const uint32_t index = in.u30();
        if (index >= list.pool->metadata.size()) continue;
        MetadataReader entry(*list.pool, list.pool->metadata[index], toplevel);
        const Text name = entry.text();
        visit(name, entry);
    }
}

}  // namespace ork2
