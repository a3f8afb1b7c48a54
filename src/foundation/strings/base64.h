/*
 * Declares the base64 encoder; empty input gives an empty text.
 */
#pragma once

#include <string>
#include <string_view>

std::string base64(std::string_view bytes);
