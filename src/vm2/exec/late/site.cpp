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

}  // namespace ork2
