/*
 * Lets a movie use characters that another one exports. importCharacters() notes the ids and
 * starts the load; when the library has ended, its handToImporter() calls finishImport() on the
 * movie that waits. That gives the aliases their targets, queues the library's init actions and
 * lets reading go on. A failed load takes the same way with a null source, so the importer does
 * not stay waiting.
 */
#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/strings/byte_text.h"
#include "player/core/movie_targets.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

void Movie::importCharacters(const char* url, const std::vector<uint16_t>& ids) {
    // Movies that import from each other would wait for ever.
    for (const Movie* m = this; m; m = m->importer) {
        if (m->importUrl_ && equalsNoCase(m->importUrl_, url)) return;
    }
    importUrl_ = url;
    importedIds_ = ids;
    if (!loadImport(*this, url)) finishImport(nullptr);
}

// The classes of imported sprites are defined by init actions of the movie they come from.
static void queueInitActions(Movie& importer, Movie& source) {
    DisplayList& list = *importer.displayList;
    TagReader reader = source.firstTag();
    // Each round jumps to the end of the tag, whatever has been read of its body.
    for (int code; (code = reader.readTagHeader(source.bytes->size())) > 0; reader.position = reader.tagEnd) {
        if (code != kTagDoInitAction) continue;
        TagReader body = reader.tagBody();
        auto* sprite = source.dictionary.findAs<SpriteCharacter>(body.readU16());
        // The mark is on the sprite, so its actions are queued once even if its library is reached
        // by two ways.
        if (!sprite || sprite->initActionsQueued) continue;
        sprite->initActionsQueued = true;
        list.queueActions(list.actions.actionQueues[Ork1Actions::kInitQueue], body.here(), body.position,
                          &importer, -1, source.securityContext, &source, body.remaining());
    }
}

void Movie::finishImport(Movie* source) {
    if (source && source->bytes) {
        auto* record = gcNew<ImportedMovie>(player->gc, 0);
        if (!record) return player->markBadContent();
        record->source = source;
        record->next = importedMovies_;
        importedMovies_ = record;
        for (uint16_t id : importedIds_) {
            AliasCharacter* alias = dictionary.findAlias(id);
            if (!alias) continue;
            alias->target = source->findExport(alias->importName);
            // Exporting the name again lets a movie that imports from this one find it too. An
            // export of its own goes first.
            if (getMovieVersion(this) >= 6 && !findExport(alias->importName))
                addExport(alias->importName, id);
        }
        // A library may need the classes of others, or only pass their symbols on. Those others come first.
        std::vector<Movie*> libraries{source};
        // The list grows during the walk, so it is indexed: push_back() would invalidate
        // iterators. If the source imports from B and B from C, it becomes source, B, C, and the
        // loop below goes through it backwards, from C.
        for (size_t i = 0; i < libraries.size(); ++i) {
            for (const ImportedMovie* one = libraries[i]->importedMovies_; one; one = one->next)
                libraries.push_back(one->source);
        }
        for (auto library = libraries.rbegin(); displayList && library != libraries.rend(); ++library) {
            if (!(*library)->usesOrk2()) queueInitActions(*this, **library);
        }
    }
    // Cleared before reading goes on, since a further import tag sets both anew.
    importUrl_ = nullptr;
    importedIds_.clear();
    onDataAvailable();
    if (hasEnded()) handToImporter();
}

// It may wait for an import of its own.
void Movie::handToImporter() {
    if (!importer || isImporting()) return;
    Movie* waiting = importer;
    // Cleared before the call, so the movie is handed over once.
    importer = nullptr;
    waiting->finishImport(hasFailed() ? nullptr : this);
}
