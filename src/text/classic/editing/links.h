#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "foundation/geometry/point.h"

class TextField;
class UrlRequest;

// The links of a field, in its text and on its images. Points are in its layout units.

struct TextLink {
    std::string url, target;
    uint32_t writer = 0;  // see LinkWriters
    bool isImage = false;
};

int32_t linkedCharacterAt(TextField& field, FloatPoint point);  // its index; -1: none, or it has no link
std::optional<TextLink> hitTestLink(TextField& field, FloatPoint point);

bool leadsToPage(const TextLink& link);  // false: one of the other two kinds
std::unique_ptr<UrlRequest> requestOf(const TextField& field, const TextLink& link);  // for its page

// Opens the page. "odfunction:name,argument" calls a function of the field's clip instead, and in the second
// script machine "event:text" raises an event.
void activateLink(TextField& field, const TextLink& link);
