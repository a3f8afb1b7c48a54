#pragma once

#include <cstdint>

// What the player and a remote debugger send each other over TCP.
//
// A frame is the length of its body (u32), its kind (u32) and the body. Numbers are little-endian, texts end
// with a 0 byte. A location is a file's number and above it, from bit 16 on, a line; files are numbered over
// all movies. An object's id is its address; kGlobalObject stands for "_global", 0 or -1 for none.
namespace debugger {

inline int32_t port = 7935;  // on which it listens; tests have their own
inline constexpr int32_t kGlobalObject = -2, kNoObject = -1;
inline constexpr uint32_t kNone = 0xFFFFFFFF;  // no offset

enum class Notice : uint32_t {
    kMenu = 0,
    kProperty = 1,
    kBye = 2,
    kObject = 3,
    kObjectGone = 4,
    kTrace = 5,
    kTargetMissing = 6,
    kRecursionLimit = 7,
    kWithNothing = 8,
    kEndlessChain = 9,
    kTextVariable = 10,
    kVariableGone = 11,
    kAttribute = 12,
    kClip = 13,
    kFile = 14,
    kFilesDone = 15,
    kStop = 16,
    kResumed = 17,
    kTarget = 18,
    kBreakpoints = 19,
    kMovie = 20,
    kFileGone = 21,
    kBreakpointsGone = 22,
    kWrongIdentity = 23,
    kLoadFailed = 24,
    kFrame = 25,
    kVersion = 26,
    kStack = 27,
    kVariable = 28,
    kSquelch = 29,
    kMembers = 30,
    kLocals = 31,
    kOption = 32,
    kWatch = 33,
    kMovieBytes = 34,
    kDebugBytes = 35,
    kThrown = 36,
    kScriptTooLong = 39,
    kStopState = 40,
    kNotServed = 41,
    kMovieRecords = 42,
    kConstantPool = 43,
    kLogged = 44,
    kFunctions = 45,
    kEchoedFlag = 46,
    kProfiling = 47,
    kProfile = 48,
    kFrameTimes = 49,
    kContentControl = 50,
    kHeapProfiling = 51,
    kRenderTimes = 52,
    kCalled = 54,
    kWatchLong = 55,
    kReportsCaught = 56,
    kOperator = 57,
};

enum class Command : uint32_t {
    kZoomIn = 0,
    kZoomOut = 1,
    kActualSize = 2,
    kShowAll = 3,
    kQuality = 4,
    kPlay = 5,
    kLoop = 6,
    kRewind = 7,
    kForward = 8,
    kBack = 9,
    kPrint = 10,
    kSetVariable = 11,
    kSetProperty = 12,
    kExit = 13,
    kFocus = 14,
    kContinue = 15,
    kPause = 16,
    kSetBreakpoint = 17,
    kClearBreakpoint = 18,
    kClearBreakpoints = 19,
    kStepOver = 20,
    kStepInto = 21,
    kStepOut = 22,
    kNextFrame = 23,
    kSquelch = 24,
    kDump = 25,
    kDumpFrame = 26,
    kGetOption = 27,
    kSetOption = 28,
    kWatch = 29,
    kUnwatch = 30,
    kStepContinue = 31,
    kMovieBytes = 32,
    kDebugBytes = 33,
    kDumpDeep = 34,
    kStopState = 35,
    kNotServed = 36,
    kNotServedEither = 37,
    kMovieRecords = 38,
    kConstantPool = 39,
    kFunctions = 40,
    kEchoFlag = 41,
    kProfile = 42,
    kFrameTimes = 43,
    kExitSeen = 44,
    kContentControl = 45,
    kHeapProfiling = 46,
    kRenderTimes = 47,
    kCall = 48,
    kWatchLong = 49,
    kUnwatchLong = 50,
    kReportCaught = 51,
    kOperator = 52,
};

// Why a script has been stopped.
enum class StopReason : uint16_t {
    kNone = 0,
    kBreakpoint = 1,
    kWatchpoint = 2,
    kFault = 3,
    kRequest = 4,
    kStep = 5,
    kHaltAction = 6,
    kStart = 7,
};

enum class ValueType : uint16_t {
    kNumber = 0,
    kBoolean = 1,
    kText = 2,
    kObject = 3,
    kClip = 4,
    kNull = 5,
    kUndefined = 6,
    kNamespace = 18,   // these two only in the second machine
    kTypeHeader = 19,  // no value: the members behind it are those of a type
};

// What to do with a watched member.
enum Watching : uint16_t { kReads = 1, kWrites = 2 };

enum DumpFlag : uint32_t { kByGetters = 1, kWithMembers = 2, kWithoutMethods = 4, kWithHeaders = 8 };

// Of a member, beside its attributes.
inline constexpr uint32_t kHasGetter = 0x80000, kHasSetter = 0x100000;

}  // namespace debugger
