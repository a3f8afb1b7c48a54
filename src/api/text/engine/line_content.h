// Writes a block's content down for layout.
#pragma once

#include "api/text/engine/text_block.h"

namespace ork2 {

// IllegalOperationError 2175 for a text or graphic without a format.
void writeContent(LineLayoutContext& context, ContentElementObject& content,
                  const layout::ParagraphSettings& settings);

}  // namespace ork2
