#pragma once

#include <string>
#include <vector>

#include "text/layout/paragraph.h"

// Descriptions of what layout has made, for people and for comparisons. XML, each element in a line.
namespace layout {

std::string dumpLine(Paragraph& paragraph, const Line& line);
// The lines, and what follows the last of them. Null: a block without content.
std::string dumpBlock(Paragraph* paragraph, const std::vector<Line>& lines);

}  // namespace layout
