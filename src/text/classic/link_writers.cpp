/*
 * Gives each writer of links a small number within its field, and finds the rights for such a
 * number again. A LinkWriters is made before new text replaces the old: it gathers the addresses
 * that the field has with their writers, and of() then answers for each address that is written.
 */
#include "text/classic/link_writers.h"

#include <algorithm>
#include <vector>

#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "text/classic/field_scope.h"
#include "text/classic/html/html_reader.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

namespace {

// Formats that no text has any more go by and by.
bool isNamed(TextField& field, uint32_t writer) {
    const auto hasIt = [=](const TextFormatRecord& format) { return format.linkWriter == writer; };
    for (const TextImage* image = field.images; image; image = image->next)
        if (image->linkWriter == writer) return true;
    return hasIt(field.defaultFormat) || std::ranges::any_of(field.formats, hasIt);
}

// A number is the index in `linkWriters` plus 2, so entry 0 is writer 2. The same writer must be
// looked for in all entries before one is reused, or he could get two numbers.
uint32_t numberOf(TextField& field, SecurityContext* writer) {
    if (!writer || writer == rightsOfField(field)) return LinkWriters::kMovie;
    CollectedList<Member<SecurityContext>>& others = field.linkWriters;
    const auto numberAt = [](uint32_t index) { return LinkWriters::kFirstOther + index; };
    for (uint32_t i = 0; i < others.size(); ++i)
        if (others[i] == writer) return numberAt(i);
    for (uint32_t i = 0; i < others.size(); ++i) {
        // An entry may change hands once no format or image names it; otherwise existing links
        // would pass to the new writer.
        if (isNamed(field, numberAt(i))) continue;
        others[i] = writer;
        return numberAt(i);
    }
    return others.add(writer) ? numberAt(others.size() - 1) : uint32_t{LinkWriters::kUnknown};
}

}  // namespace

LinkWriters::LinkWriters(TextField& field, uint32_t writer) : writer_(writer) {
    const auto isOthers = [=](const TextFormatRecord& format) {
        return !format.url.empty() && format.linkWriter != writer;
    };
    // With no links of others `earlier_` can stay empty, since of() then gives `writer_` anyway.
    if (!isOthers(field.defaultFormat) && std::ranges::none_of(field.formats, isOthers)) return;
    addEarlier(field, field.defaultFormat);
    // Formats that no cell uses are left out, and each used one is added once.
    std::vector<bool> seen(field.formats.size());
    for (int32_t i = 0; i < field.lineCount(); ++i) {
        for (const TextCell& cell : field.line(i).cells) {
            if (!seen[cell.format]) addEarlier(field, field.formats[cell.format]);
            seen[cell.format] = true;
        }
    }
}

void LinkWriters::addEarlier(const TextField& field, const TextFormatRecord& format) {
    if (format.url.empty()) return;
    const int version = field.movieVersion();
    // Addresses are compared letter by letter, so each is entered in every form in which a script
    // may hand it back.
    for (const std::string& url : {format.url, linkReadBack(field, format.url),
                                   codesToBytes(bytesToCodes(format.url, version), version)}) {
        // The first writer found for an address stays, unless `writer_` has it too: after 3 and
        // then 2, it is 3, or 2 if `writer_` is 2.
        uint32_t& its = earlier_.emplace(url, format.linkWriter).first->second;
        if (format.linkWriter == writer_) its = writer_;
    }
}

LinkWriters LinkWriters::ofRunningScript(TextField& field) {
    if (!field.movie() || field.movie()->usesOrk2()) return {};
    const SavedRights together(field.player);  // the field's movie may have chosen the text
    // Must come before `asker` is read below, so that the number stands for the script and the
    // field's movie together.
    askAlso(field.player, rightsOfField(field));
    return {field, numberOf(field, field.player.rights.asker)};
}

uint32_t LinkWriters::of(const std::string& url) const {
    if (url.empty()) return kUnknown;
    const auto found = earlier_.find(url);
    return found == earlier_.end() ? writer_ : found->second;
}

SecurityContext* rightsOfLink(const TextField& field, uint32_t writer) {
    // Both kUnknown and kMovie get the field's own rights. Number 3 reads entry 1, so it must come
    // from this same field.
    return writer < LinkWriters::kFirstOther ? rightsOfField(field)
                                             : field.linkWriters[writer - LinkWriters::kFirstOther].get();
}
