#pragma once

#include <optional>
#include <string>

namespace odc {

// A form names the fields of a record, one letter a field; letters in parentheses repeat. Gives the form with
// its parentheses written out for `count` fields (groups share what is left equally), or nothing when `count`
// fields do not fit.
std::optional<std::string> fitForm(const std::string& form, size_t count);

}  // namespace odc
