#include "vm2/exec/late/site.h"

#include "vm2/core/core.h"
#include "vm2/core/pool.h"

namespace ork2 {

Site* Site::make(MethodInfo& owner) {
    auto* site = gcNew<Site>(owner.pool->core->gc, 0);
    site->next = owner.sites;
    GC::writeBarrier(&owner.sites, site);
    return site;
}

std::vector<const Shortcut*> Site::known() const {
    std::vector<const Shortcut*> ways;
    if (type) ways.push_back(this);
    if (earlier) {
        for (const Shortcut& way : *earlier.get()) {
            if (way.type) ways.push_back(&way);
        }
    }
    return ways;
}

}  // namespace ork2
