#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "memory/member.h"
#include "net/io/held_object.h"
#include "player/core/file_dialogs.h"
#include "security/context.h"

class Player;

// A script's object for which the user chooses files. A player has one such dialog at a time. It opens once
// the running script has ended, and the movie plays on behind it; the answer comes with a later frame.
//
// A part of a collected object, which stays alive while it is busy.
class FileChooser {
  public:
    using Paths = std::vector<std::string>;
    using Dialog = std::function<Paths(host::Window* window, const SecurityContext& asking)>;

    explicit FileChooser(Player& player);
    FileChooser(const FileChooser&) = delete;

    bool browse(SecurityContext& asking, Choose what, std::vector<FileFilter> filters);  // as ask()

    // What a player does with those that are busy.
    static void serviceAll(Player& player);  // once a frame
    virtual void stop();                     // the movie goes

  protected:
    ~FileChooser();

    // False: a dialog is open already, or it has to wait for the user (player/core/user_action.h).
    bool ask(SecurityContext& asking, Dialog dialog);
    void stayAlive();  // while it is busy

    virtual bool isBusy() const { return isAsking_; }
    virtual void service() {}
    virtual void onChosen(const Paths& paths) = 0;  // none: the user has cancelled
    virtual const void* scriptObject() const = 0;

    Player& player_;

  private:
    friend struct FileQuestion;

    const std::shared_ptr<FileChooser*> handle_;  // holds null once this is gone
    std::unique_ptr<HeldObject> hold_;
    Member<SecurityContext> asking_;
    bool isAsking_ = false;
};
