/*
 * Chooses the surface a window is drawn to and falls back to software when the card cannot be
 * used. makeSurface first tries makeGpuSurface, which asks probeGlRenderer for the level that is
 * both wanted and possible; a null on that way leads to a WindowSurface. The GL context is made at
 * most once and shared by later surfaces. makeSurface also notes whether the card was used, and
 * isOutdated relies on that note.
 */
#include "platform/shell/presentation.h"

#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "platform/shell/standalone_player.h"
#include "platform/shell/window_surface.h"
#include "player/core/stage_view.h"
#include "security/storage/storage_state.h"
#include "shader/present/gl_texture_surface.h"
#include "shader/present/gpu_surface.h"

namespace {

// For either side, in the units of the surface: 2000 still goes to the card, 2001 does not.
constexpr int32_t kLargestGpuSide = 2000;

WindowPlace placeIn(const StandalonePlayer& player) {
    WindowPlace place{.window = player.window(),
                      .view = player.picture(),
                      .picture = player.picture(),
                      .background = player.displayList.backgroundColor & 0xFFFFFF};
    // When only a part of the stage fills the screen, the picture is fitted by that part's
    // proportions and may be smaller than the view.
    if (player.showsPartFullScreen()) {
        const Rect& part = player.stageView.fullScreenSourceRect;
        place.picture = fitPicture(part.width(), part.height(), place.view.w, place.view.h).place;
    }
    return place;
}

}  // namespace

Presentation::GpuLevel Presentation::wantedLevel() const {
    switch (player_.stageView.windowMode) {
        case WindowMode::kDirectBlit:
            return GpuLevel::kDirectBlit;
        case WindowMode::kGpu:
            return GpuLevel::kCompositing;
        case WindowMode::kPlain:
            break;
    }
    // A plain window gets the card only if the configuration forces it, and then for compositing,
    // not for direct blit.
    return player_.globals->config.forceGpuBlend ? GpuLevel::kCompositing : GpuLevel::kNone;
}

// What the movie wants and the card can do.
Presentation::GpuLevel Presentation::probeGlRenderer(int32_t width, int32_t height) {
    const GpuLevel wanted = wantedLevel();
    if (wanted == GpuLevel::kNone) return wanted;
    // The flag is set before the outcome is known, so a context that could not be made is not
    // tried again at each resize. The size given is that of the first request.
    if (!std::exchange(isProbed_, true))
        context_ = GlContext::make(width, height, player_.globals->config.overrideGpuValidation);
    if (!context_ || !context_->use()) return GpuLevel::kNone;
    const bool canBlend = context_->hasGpuBlendExtensions() && context_->hasEnoughMemory();
    // Missing extensions or memory rule out compositing only. It does not step down to direct blit
    // but goes to software; a wanted direct blit stays.
    return wanted == GpuLevel::kCompositing && !canBlend ? GpuLevel::kNone : wanted;
}

std::unique_ptr<RasterTarget> Presentation::makeGpuSurface(int32_t width, int32_t height) {
    if (width > kLargestGpuSide || height > kLargestGpuSide) return nullptr;
    if (player_.isFullScreen() && StorageState::of(player_).settings.store.isOn("safefullscreen"))
        return nullptr;
    const GpuLevel level = probeGlRenderer(width, height);
    if (level == GpuLevel::kNone) return nullptr;
    const bool isMarked = level == GpuLevel::kDirectBlit && player_.globals->config.displayGpuBlend;
    // The presenter gets a function and not a finished place, so window size, background and full
    // screen part are read when it is called. It holds the player's address, so the player must
    // outlive the surface.
    WindowPresenter presenter(context_, [player = &player_, isMarked] {
        WindowPlace place = placeIn(*player);
        place.isMarked = isMarked;
        return place;
    });
    std::unique_ptr<RasterTarget> surface;
    if (level == GpuLevel::kCompositing) {
        surface = std::make_unique<GpuBlendWindowSurface>(width, height, player_, std::move(presenter));
    } else {
        surface = std::make_unique<GlTextureWindowSurface>(width, height, std::move(presenter));
    }
    return surface->allocate() ? std::move(surface) : nullptr;
}

bool Presentation::isOutdated() const {
    // Works in one direction: a surface on the card is outdated once colours must be matched, but
    // a software surface is not reported when that need ends.
    return isOnCard_ && matchesColors(player_);
}

std::unique_ptr<RasterTarget> Presentation::makeSurface(int32_t width, int32_t height) {
    std::unique_ptr<RasterTarget> surface = matchesColors(player_) ? nullptr : makeGpuSurface(width, height);
    // Must be set on both ways, or isOutdated would judge by an earlier surface.
    isOnCard_ = surface != nullptr;
    if (surface) return surface;
    surface = std::make_unique<WindowSurface>(player_, width, height);
    return surface->allocate() ? std::move(surface) : nullptr;
}
