/*
 * Connects the global functions of scripts with the parsers and coders that do the work. Text
 * passes through orNullText() first, because its result is used without a further check. The four
 * URI functions share codeUri(), which turns a coder's failure into a script error.
 */
#include "vm2/classes/global_functions.natives.h"
#include "vm2/classes/text/string_class.h"
#include "vm2/classes/text/uri_coding.h"
#include "vm2/classes/xml/xml_letters.h"
#include "vm2/core/number_text.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

String* codeUri(NativeCall& call, String* (*coder)(String*, UriPart), String* text, UriPart part,
                const char* name) {
    // A coder reports malformed input by returning null; `name` tells the script which function
    // refused it.
    String* result = coder(orNullText(call.core, text), part);
    if (!result) call.toplevel().throwError(CoreClass::kUriError, ErrorId::kInvalidUri, name);
    return result;
}

}  // namespace

bool GlobalFunctionsNatives::isNaN(NativeCall&, ScriptObject*, double n) {
    return std::isnan(n);
}

bool GlobalFunctionsNatives::isFinite(NativeCall&, ScriptObject*, double n) {
    // False for NaN as well as for both infinities.
    return std::isfinite(n);
}

double GlobalFunctionsNatives::parseInt(NativeCall& call, ScriptObject*, String* text, int32_t radix) {
    return MathUtils::convertStringToNumber(orNullText(call.core, text)->view(), radix, false);
}

double GlobalFunctionsNatives::parseFloat(NativeCall& call, ScriptObject*, String* text) {
    // Text without a readable number gives an empty optional, which becomes NaN rather than an
    // error.
    return MathUtils::parseDecimal(orNullText(call.core, text)->view(), false).value_or(makeNaN());
}

bool GlobalFunctionsNatives::isXMLName(NativeCall& call, ScriptObject*, Atom name) {
    // The qualifier is needed: inside this member the bare name would find the member itself and
    // hide the free function. The same holds for escape and unescape below.
    return ork2::isXMLName(call.core, name);
}

String* GlobalFunctionsNatives::escape(NativeCall& call, ScriptObject*, String* text) {
    return ork2::escape(orNullText(call.core, text));
}

String* GlobalFunctionsNatives::unescape(NativeCall& call, ScriptObject*, String* text) {
    return ork2::unescape(orNullText(call.core, text));
}

String* GlobalFunctionsNatives::encodeURI(NativeCall& call, ScriptObject*, String* text) {
    // Differs from encodeURIComponent only in the part named; the decoders are paired in the same
    // way.
    return codeUri(call, uriEncode, text, UriPart::kWhole, "encodeURI");
}

String* GlobalFunctionsNatives::encodeURIComponent(NativeCall& call, ScriptObject*, String* text) {
    return codeUri(call, uriEncode, text, UriPart::kComponent, "encodeURIComponent");
}

String* GlobalFunctionsNatives::decodeURI(NativeCall& call, ScriptObject*, String* text) {
    return codeUri(call, uriDecode, text, UriPart::kWhole, "decodeURI");
}

String* GlobalFunctionsNatives::decodeURIComponent(NativeCall& call, ScriptObject*, String* text) {
    return codeUri(call, uriDecode, text, UriPart::kComponent, "decodeURIComponent");
}

}  // namespace ork2
