#pragma once

#include <string>
#include <vector>

// The user's desktop. Any thread.
namespace host {

std::string language();  // of the user: "en", "de", "zh-CN", "zh-TW" and so on

// UTF-8 with letters and their accents composed (form C), as texts from the clipboard and file names are
// taken. What is no UTF-8 stays as it is.
std::string normalizeUnicodeString(const std::string& text);

enum class Opening { kDone, kNoProgram, kImpossible };

// In the user's program for mail if it is a link to write one, else in his browser and in no other program,
// whatever the scheme. `body` is posted if it is not empty: URL-encoded fields, or an XML document or another
// text, which go as plain text. `type` is its content type, if known. Impossible for other bodies and a text
// without a scheme. Main thread only.
Opening openUrl(const char* url, const std::string& body, const std::string& type);

// While one of these lives the screen neither goes dark nor locks. Main thread only.
class AwakeScreen {
  public:
    AwakeScreen();
    ~AwakeScreen();
    AwakeScreen(const AwakeScreen&) = delete;
    AwakeScreen& operator=(const AwakeScreen&) = delete;
};

// Starts the program at that path with those arguments, without a shell, and leaves it to itself. Answers its
// process id, or 0 when it cannot be run.
int launch(const std::vector<std::string>& command);

// Does a program of that name run, whoever has started it? Without case.
bool isRunning(const std::string& program);

}  // namespace host
