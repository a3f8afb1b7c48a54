#include "vm2/exec/late/site.h"

namespace ork2 {

void LiteralSite::takeOver(const LiteralSite& older) {
    if (older.room) room = older.room;
}

void PropertySite::takeOver(const PropertySite& older) {
    const bool hasMetAny =
        older.access != Access::kGeneral || older.binding || older.rep != Rep::kAtom || older.findsByText;
    if (!hasMetAny) return;
    static_cast<Shortcut&>(*this) = older;
    places = older.places;
    earlier = older.earlier;
    findsByText = older.findsByText;
}

std::vector<const Shortcut*> PropertySite::known() const {
    std::vector<const Shortcut*> ways;
    if (type) ways.push_back(this);
    if (earlier) {
        for (const Shortcut& way : *earlier.get()) {
            if (way.type) ways.push_back(&way);
        }
    }
    return ways;
}

void CallSite::takeOver(const CallSite& older) {
    PropertySite::takeOver(older);
    appliedCount = older.appliedCount;
    if (older.votes.leader) votes = {older.votes.leader, older.votes.alternate, older.votes.third};
}

}  // namespace ork2
