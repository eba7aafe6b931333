#include "vorexgfx-protocol/events.h"

namespace vorex {

using namespace record;

TABLE(CacheEntry, FIELD(name, 1), FIELD_AS("type", asset_type, 2), FIELD(size, 3), FIELD_AS("cachedAt", cached_at, 4));
TABLE(RealAreaRect, FIELD(x, 1, zigzag), FIELD(y, 2, zigzag), FIELD(width, 3), FIELD(height, 4)).as(Form::array);
TABLE(GfxEvent::Ready, FIELD(width, 1, omit | defaulted), FIELD(height, 2, omit | defaulted),
      FIELD(is_mobile, 3, omit | defaulted), FIELD(is_console, 5, omit | defaulted),
      FIELD(cache_manifest, 4, omit | defaulted), FIELD(real_area, 6, omit | defaulted));
TABLE(GfxEvent::WindowResized, FIELD(width, 1), FIELD(height, 2));
TABLE(GfxEvent::RealArea, FIELD(x, 1, zigzag), FIELD(y, 2, zigzag), FIELD(width, 3), FIELD(height, 4));
TABLE(GfxEvent::MobileDetected, FIELD(is_mobile, 1));
TABLE(GfxEvent::KeyDown, FIELD(key, 1), FIELD(scancode, 2), FIELD(modifiers, 3));
TABLE(GfxEvent::KeyUp, FIELD(key, 1), FIELD(scancode, 2), FIELD(modifiers, 3));
TABLE(GfxEvent::MouseMove, FIELD(x, 1), FIELD(y, 2));
TABLE(GfxEvent::MouseDown, FIELD(button, 1), FIELD(x, 2), FIELD(y, 3));
TABLE(GfxEvent::MouseUp, FIELD(button, 1), FIELD(x, 2), FIELD(y, 3));
TABLE(GfxEvent::MouseWheel, FIELD(delta_x, 1), FIELD(delta_y, 2));
TABLE(GfxEvent::TransitionStarted, FIELD(layer, 1), FIELD(effect, 2));
TABLE(GfxEvent::TransitionFinished, FIELD(layer, 1));
TABLE(GfxEvent::FpsUpdate, FIELD(fps, 1));
TABLE(GfxEvent::GamepadConnected, FIELD(id, 1));
TABLE(GfxEvent::GamepadDisconnected, FIELD(id, 1));
TABLE(GfxEvent::GamepadAxis, FIELD(id, 1), FIELD(axis, 2), FIELD(value, 3));
TABLE(GfxEvent::GamepadButton, FIELD(id, 1), FIELD(button, 2), FIELD(pressed, 3));
TABLE(GfxEvent::MutationUpdate, FIELD(var_name, 1), FIELD(coords, 2));
TABLE(GfxEvent::CacheManifest, FIELD(assets, 1));
TABLE(GfxEvent::CacheMiss, FIELD(hash, 1));
TABLE(GfxEvent::ResourceLoaded, FIELD(name, 1), FIELD(width, 2, omit | defaulted), FIELD(height, 3, omit | defaulted));
TABLE(GfxEvent::LineInputComplete, FIELD(text, 1));
TABLE(GfxEvent::PixelsReady, FIELD(request_id, 1), FIELD(width, 2), FIELD(height, 3), FIELD(pixels, 4, raw));
TABLE(GfxEvent::Error, FIELD(message, 1), FIELD(friendly_message, 2, omit), FIELD(operation, 3, omit),
      FIELD(hint, 4, omit));
CASES(GfxEvent, CASE(Ready, 1), CASE(WindowClosed, 2), CASE(WindowResized, 3), CASE(RealArea, 29),
      CASE(MobileDetected, 4), CASE(KeyDown, 5), CASE(KeyUp, 6), CASE(MouseMove, 7), CASE(MouseDown, 8),
      CASE(MouseUp, 9), CASE(MouseWheel, 10), CASE(TypingStarted, 11), CASE(TypingFinished, 12),
      CASE(TransitionStarted, 13), CASE(TransitionFinished, 14), CASE(FpsUpdate, 28), CASE(GamepadConnected, 15),
      CASE(GamepadDisconnected, 16), CASE(GamepadAxis, 17), CASE(GamepadButton, 18), CASE(MutationUpdate, 19),
      CASE(CacheManifest, 20), CASE(CacheMiss, 21), CASE(ResourceLoaded, 22), CASE(LineInputComplete, 23),
      CASE(LineInputCancelled, 24), CASE(PixelsReady, 26), CASE(Ack, 27), CASE(Error, 25))
    .tagged("event")
    .or_by_place();

}  // namespace vorex
