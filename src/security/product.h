#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

class Player;
class PlayerGlobals;
class SecurityContext;

// A companion program that movies may have installed, ask for and start. It lies in a folder of its own among
// the user's data, beside a signed list of digests. A file that does not match that list is not started.
class Product {
  public:
    // Names have 1 to 31 letters and digits, and count without case; nothing for others.
    static std::optional<Product> named(std::string_view name);

    const std::string& name() const { return name_; }
    bool isInstalled(PlayerGlobals& globals) const;
    bool isRunning(PlayerGlobals& globals) const;  // movies learn nothing of the user's other programs
    // `arguments`: null for none; else the program also learns who starts it. Words in double quotes stay
    // one.
    bool launch(Player& player, const SecurityContext* asker, const char* arguments) const;

    // From the signed archive and the signed list as they were loaded. Nothing is written before the
    // archive's signature has been checked; a program that runs goes on as it was.
    enum class Installed { kYes, kNotSigned, kNotWritten };
    Installed install(PlayerGlobals& globals, std::span<const uint8_t> archive,
                      std::span<const uint8_t> digests) const;

  private:
    explicit Product(std::string name) : name_(std::move(name)) {}
    std::string folder() const;  // with "/"

    std::string name_;
};
