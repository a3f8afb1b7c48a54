#pragma once

enum class ScriptMachine { kFirst, kSecond };

// The script object of a camera or microphone; collected.
class DeviceListener {
  public:
    virtual bool hearsActivity() { return true; }
    virtual void activityChanged(bool activating) = 0;
    virtual void privacyChanged(bool isMuted) = 0;

  protected:
    ~DeviceListener() = default;
};
