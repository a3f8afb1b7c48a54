#pragma once

// The numbers of the player's messages about policy files.
namespace policy_messages {

enum Number {
    kLoadFailed = 55,
    kInvalidDocument = 56,
    kFileCounts = 60,
    kWrongContentType = 61,
    kNoContentType = 62,
    kOtherFolder = 64,
    kOtherHost = 65,
    kRootMovie = 66,
    kUnknownInHeader = 67,
    kFtpRuleInHeader = 68,
    kSeveralInHeader = 69,
    kHeaderAgainstEarlier = 70,
    kResponseDeclines = 71,
    kSiteControlElsewhere = 72,
    kRuleForHttp = 73,
    kRuleForFtp = 74,
    kRuleForHeaders = 75,
    kUnknownRule = 76,
    kRuleAgainstHeader = 77,
    kDefaultMasterOnly = 78,
    kOwnHostNeedsPolicy = 79,
    kTimedOut = 80,
    kDefaultByContentType = 81,
    kNotPermitted = 82,
    kReplyTooLong = 83,
    kGrantsOfNoFile = 84,
    kInvalidPort = 85,
    kGrantIgnored = 86,
    kGranted = 87,
    kNotGranted = 88,
    kNoAddress = 89,
    kSecureIgnored = 91,
    kSecureOnSocket = 92,
    kWantsData = 93,
    kWantsHeaders = 94,
};

}  // namespace policy_messages
