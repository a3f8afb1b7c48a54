#include "odc/letters.h"

#include <iconv.h>

#include "odc/odc.h"

namespace odc {

std::string toWindowsLetters(std::string_view utf8, int line) {
    std::string result(utf8.size(), '\0');  // never longer
    char *from = const_cast<char*>(utf8.data()), *to = result.data();
    size_t left = utf8.size(), room = result.size();
    const iconv_t converter = iconv_open("WINDOWS-1252", "UTF-8");
    const size_t converted = iconv(converter, &from, &left, &to, &room);
    iconv_close(converter);
    if (converted == size_t(-1))
        throw Error(line, "movies below version 6 have no such letter in their texts");
    result.resize(result.size() - room);
    return result;
}

}  // namespace odc
