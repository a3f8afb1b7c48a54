// What a text block asks before it breaks a line. It keeps copies that no script can reach.
#pragma once

#include <memory>

#include "api/integration/toplevel.h"
#include "fonts/layout/line_breaker.h"

namespace ork2 {

class TextJustifierObject : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    // Made at the first call, and kept. Null for a class of a script's own.
    std::shared_ptr<const fonts::JustificationRules> rules();

    Member<String> locale;
    fonts::LineJustification lineJustification = fonts::LineJustification::kUnjustified;

  protected:
    virtual std::shared_ptr<fonts::JustificationRules> makeRules() const { return nullptr; }

  private:
    std::shared_ptr<const fonts::JustificationRules> rules_;
};

class SpaceJustifierObject final : public TextJustifierObject {
  public:
    using TextJustifierObject::TextJustifierObject;

    bool letterSpacing = false;

  private:
    std::shared_ptr<fonts::JustificationRules> makeRules() const override;
};

class EastAsianJustifierObject final : public TextJustifierObject {
  public:
    using TextJustifierObject::TextJustifierObject;

    fonts::JustificationStyle style = fonts::JustificationStyle::kPushInKinsoku;

  private:
    std::shared_ptr<fonts::JustificationRules> makeRules() const override;
};

class TabStopObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    fonts::TabStop::Alignment alignment = fonts::TabStop::Alignment::kStart;
    double position = 0;  // pixels
    Member<String> decimalAlignmentToken;
};

}  // namespace ork2
