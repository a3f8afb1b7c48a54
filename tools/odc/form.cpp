/*
 * Checks whether a count fits a form and, if so, writes the form out letter by letter.
 */
#include "odc/form.h"

#include <algorithm>

namespace odc {

std::optional<std::string> fitForm(const std::string& form, size_t count) {
    size_t fixed = 0, repeated = 0;
    bool inGroup = false;
    for (char c : form) {
        if (c == '(' || c == ')') {
            inGroup = c == '(';
        } else {
            ++(inGroup ? repeated : fixed);
        }
    }
    // `count < fixed` comes first so that the unsigned subtraction cannot wrap. For "a(bc)", 5
    // fields leave 4, which is two rounds and gives "abcbc"; 4 fields leave 3 and do not fit.
    if (count < fixed || (repeated == 0 ? count != fixed : (count - fixed) % repeated != 0)) return {};
    const size_t times = repeated == 0 ? 0 : (count - fixed) / repeated;
    std::string fields;
    for (size_t i = 0; i < form.size(); i++) {
        if (form[i] != '(') {
            fields += form[i];
            continue;
        }
        const size_t close = form.find(')', i);
        for (size_t n = 0; n < times; n++) fields += form.substr(i + 1, close - i - 1);
        i = close;
    }
    return fields;
}

}  // namespace odc
