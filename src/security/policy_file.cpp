/*
 * Checks the words of policy documents and response headers, and keeps what survives as grants or
 * as the server's meta-policy, which the server's other files share. Grants are stored in a normal
 * form, so grantsAccess only has to compare them with a request. The scheme decides which
 * attributes and rules apply, so finalUrl, port and isMaster must be right before the first grant
 * or rule is added. judgeByMetaPolicy comes after the headers and the site rule, since it goes by
 * the policy they leave behind.
 */
#include "security/policy_file.h"

#include <algorithm>
#include <cstring>

#include "foundation/strings/byte_text.h"
#include "net/io/http_header_block.h"
#include "player/core/messages.h"
#include "security/load_request.h"
#include "security/policy_file_manager.h"

using enum MetaPolicy::Value;

namespace {

// Indexed by MetaPolicy::Value, so both orders must agree. They run from loose to strict, which
// applyHeaderMetaPolicy relies on when it takes the maximum.
constexpr const char* kMetaPolicyNames[] = {"",    "all", "by-content-type", "by-ftp-filename", "master-only",
                                            "none"};
constexpr const char* kNotThisResponse = "none-this-response";
constexpr int32_t kFirstUserPort = 1024;  // anybody on a machine may listen from here on

MetaPolicy::Value metaPolicyNamed(const std::string& name, bool caseSensitive) {
    for (int value = kAll; value <= kNoFile; ++value) {
        if (stringsEqual(name.c_str(), kMetaPolicyNames[value], caseSensitive))
            return MetaPolicy::Value(value);
    }
    return kUnset;
}

std::vector<std::string> splitAtCommas(const std::string& text) {
    std::vector<std::string> items(1);
    for (char c : text) c == ',' ? void(items.emplace_back()) : items.back().push_back(c);
    return items;
}

// Empty when the list is not valid.
std::vector<std::string> parseHeaderList(const std::string& text) {
    std::vector<std::string> patterns = splitAtCommas(text);
    auto isValid = [](std::string_view pattern) {
        if (pattern.ends_with('*')) pattern.remove_suffix(1);
        return !pattern.empty() && std::ranges::all_of(pattern, [](char c) {
            return c > ' ' && c < 0x7F && c != '*' && c != ':';
        });
    };
    // One bad pattern voids the whole list. "*" needs its own test because isValid strips the star
    // and finds nothing left; so "X-A,*" is invalid while "*" alone is accepted.
    if (text != "*" && !std::ranges::all_of(patterns, isValid)) patterns.clear();
    return patterns;
}

// False: no digit stands there. The number stops growing above the last port.
bool readPort(const char*& at, int32_t& port) {
    const char* start = at;
    // The cap keeps long numbers from overflowing: "700000" runs through 7, 70, 700 and 7000 to
    // min(70000, 65536), and stays at 65536, which callers reject as too high.
    for (port = 0; *at >= '0' && *at <= '9'; ++at) port = std::min(port * 10 + (*at - '0'), 65536);
    return at != start;
}

// Empty when it is none of the forms.
std::string canonicalGrantDomain(const std::string& domain) {
    if (domain == "*" || isValidHostName(domain.starts_with("*.") ? domain.substr(2) : domain)) return domain;
    IpAddress address;
    return address.parse(domain, true) || address.parse(domain, false) ? address.toString() : "";
}

bool matchesDomain(const std::string& pattern, const std::string& domain) {
    if (pattern == "*" || equalsNoCase(pattern.c_str(), domain.c_str())) return true;
    if (!pattern.starts_with("*.")) return false;
    const std::string dotted = "." + domain;
    const size_t suffix = pattern.size() - 1;
    return dotted.size() >= suffix && equalsNoCase(&dotted[dotted.size() - suffix], &pattern[1]);
}

bool matchesHeader(const std::string& pattern, const std::string& name) {
    if (!pattern.ends_with('*')) return equalsNoCase(pattern.c_str(), name.c_str());
    return pattern == "*" || matchPrefixNoCase(name.c_str(), pattern.substr(0, pattern.size() - 1).c_str());
}

}  // namespace

const char* metaPolicyName(MetaPolicy::Value value) {
    return kMetaPolicyNames[value];
}

bool isValidHostName(const std::string& text) {
    auto isLetter = [](char c) { return c == '-' || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z'); };
    return std::ranges::any_of(text, isLetter) && !std::strchr(".[", text.front()) &&
           !std::strchr(".]", text.back()) && text.find("..") == text.npos && text.find(':') == text.npos;
}

PolicyFile::PolicyFile(Player& player, DomainRecord& record, const std::string& url)
    : GCRootRegion(player.gc), player(player), record(record), url(url), finalUrl(url) {}

PolicyFile::~PolicyFile() = default;

PolicyFile::Scheme PolicyFile::schemeKind() const {
    // The port decides before the address does. Otherwise finalUrl counts, so a file redirected
    // from "https:" to "http:" is treated as plain HTTP.
    if (port) return kSocket;
    if (finalUrl.starts_with("http:")) return kHttp;
    return finalUrl.starts_with("https:") ? kHttps : finalUrl.starts_with("ftp:") ? kFtp : kOther;
}

// Anybody on a machine may run a server at another port: each speaks for itself.
MetaPolicy& PolicyFile::metaPolicy() const {
    UrlParts site;
    if (port || !splitUrl(finalUrl.c_str(), site)) return record.socketMetaPolicy;
    // Adds an entry for a server not met before. The reference survives later insertions, but not
    // the erasing of its entry by forgetOtherPlaces or clear.
    return player.policyFileManager->httpMetaPolicies[masterPolicyUrl(site)];
}

void PolicyFile::log(Player::MessageKind kind, Message message, const std::string& b,
                     const std::string& c) const {
    player.logPolicyFile(kind, message, finalUrl.c_str(), b.c_str(), c.c_str());
}

// --- Grants

// Empty when the list is not valid. What a user's program has sent cannot open the ports of the system.
std::vector<PolicyFile::PortRange> PolicyFile::parsePortList(const std::string& text) const {
    const int32_t lowest = port >= kFirstUserPort ? kFirstUserPort : 1;
    if (text == "*") return {{lowest, 65535}};
    std::vector<PortRange> ranges;
    for (const std::string& item : splitAtCommas(text)) {
        const char* at = item.c_str();
        PortRange range;
        // A malformed item such as "", "80-" or "80x" voids the whole list, while a well-formed
        // one out of range is only skipped with a warning.
        if (!readPort(at, range.low)) return {};
        range.high = range.low;
        if ((*at == '-' && !readPort(++at, range.high)) || *at) return {};
        // With lowest 1024, "500-2000" is trimmed to 1024-2000, while "80" is left alone and
        // rejected below. With lowest 1 nothing is trimmed, so "0-100" is rejected whole.
        if (lowest > 1 && range.high >= lowest) range.low = std::max(range.low, lowest);
        if (range.low >= lowest && range.low <= range.high && range.high <= 65535) {
            ranges.push_back(range);
        } else {
            log(Player::kWarning, Message::kPolicyInvalidPort, item);
        }
    }
    return ranges;
}

bool PolicyFile::addGrant(List list, const std::string* domain, const std::string* secure,
                          const std::string* headers, const std::string* ports) {
    if (!domain) return false;
    const Scheme scheme = schemeKind();
    if (secure && scheme == kSocket && !isFromThisMachine)
        log(Player::kWarning, Message::kPolicySecureOnSocket);
    // With the attribute dropped, even a senseless value cannot reject the grant under these
    // schemes.
    if (secure && scheme != kSocket && scheme != kHttps) {
        log(Player::kWarning, Message::kPolicySecureIgnored);
        secure = nullptr;
    }
    // Without a "secure" value, or with "default", a file from "https:" admits only askers that
    // came by "https:"; files of other schemes admit both.
    Grant grant{canonicalGrantDomain(*domain), scheme != kHttps, {}, {}};
    if (secure && !equalsNoCase(secure->c_str(), "default")) {
        grant.insecureOk = equalsNoCase(secure->c_str(), "false");
        if (!grant.insecureOk && !equalsNoCase(secure->c_str(), "true")) return false;
    }
    if (list == kHeaders && (!headers || (grant.headers = parseHeaderList(*headers)).empty())) return false;
    if (scheme == kSocket && (!ports || (grant.ports = parsePortList(*ports)).empty())) return false;
    if (grant.domain.empty()) return false;
    grants_[list].push_back(std::move(grant));
    return true;
}

bool PolicyFile::grantsAccess(List list, const AskingSite& asker, const std::vector<std::string>& headers,
                              int32_t wantedPort) const {
    // One grant must meet all conditions alone: a grant for X-A and another for X-B do not
    // together admit a request that sends both. An empty header list passes, and so does port 0.
    return std::ranges::any_of(grants_[list], [&](const Grant& grant) {
        auto hasPort = [&](const PortRange& range) {
            return wantedPort >= range.low && wantedPort <= range.high;
        };
        auto admits = [&](const std::string& name) {
            return std::ranges::any_of(
                grant.headers, [&](const std::string& pattern) { return matchesHeader(pattern, name); });
        };
        return (grant.insecureOk || !asker.insecure) &&
               (!wantedPort || std::ranges::any_of(grant.ports, hasPort)) &&
               std::ranges::all_of(headers, admits) && matchesDomain(grant.domain, asker.domain);
    });
}

// --- Meta-policies: which files of a host count at all

void PolicyFile::applySiteControl(const std::string& name) {
    if (!isMaster) return log(Player::kWarning, Message::kPolicySiteControlElsewhere);
    const MetaPolicy::Value value = metaPolicyNamed(name, true);
    const Scheme scheme = schemeKind();
    if (value == kByContentType && scheme != kHttp && scheme != kHttps)
        return log(Player::kError, Message::kPolicyRuleForHttp);
    if (value == kByFtpFilename && scheme != kFtp) return log(Player::kError, Message::kPolicyRuleForFtp);
    if (value == kUnset)
        return log(Player::kError,
                   name == kNotThisResponse ? Message::kPolicyRuleForHeaders : Message::kPolicyUnknownRule,
                   name);
    MetaPolicy& policy = metaPolicy();
    // Only a default gives way to the master file. A header's rule stays, with an error if the two
    // differ, and an earlier master file's rule stays without a message.
    if (policy.source == MetaPolicy::kByDefault) {
        policy = {value, MetaPolicy::kFromMasterFile};
    } else if (policy.source == MetaPolicy::kFromHeader && policy.value != value) {
        log(Player::kError, Message::kPolicyRuleAgainstHeader, name, metaPolicyName(policy.value));
    }
}

// Keeps the strictest rule for the server: "all, master-only" gives master-only and an error about
// several rules. The result concerns this response alone, so "none-this-response, all" returns
// false and may still set the server's policy to kAll.
bool PolicyFile::applyHeaderMetaPolicy(const std::string& text) {
    bool counts = true, several = false;
    MetaPolicy::Value strictest = kUnset;
    for (std::string token : splitAtCommas(text)) {
        token.erase(0, token.find_first_not_of(' '));
        const MetaPolicy::Value value = metaPolicyNamed(token, false);
        if (equalsNoCase(token.c_str(), kNotThisResponse)) {
            counts = false;
        } else if (value == kByFtpFilename) {
            log(Player::kError, Message::kPolicyFtpRuleInHeader);
        } else if (value != kUnset) {
            several |= strictest != kUnset && strictest != value;
            strictest = std::max(strictest, value);
        } else if (!token.empty()) {
            log(Player::kError, Message::kPolicyUnknownInHeader, text);
        }
    }
    if (several) log(Player::kError, Message::kPolicySeveralInHeader, text);
    if (strictest == kUnset) return counts;
    MetaPolicy& policy = metaPolicy();
    if (policy.value != kUnset && policy.value != strictest) {
        log(Player::kError, Message::kPolicyHeaderAgainstEarlier, text, metaPolicyName(policy.value));
    }
    // A header replaces a default or a master file's rule even by a looser one, but an earlier
    // header's rule gives way only to a stricter one.
    if (policy.source != MetaPolicy::kFromHeader || strictest > policy.value) {
        policy = {strictest, MetaPolicy::kFromHeader};
    }
    return counts;
}

bool PolicyFile::applyResponseHeaders(const HttpHeaderBlock& headers) {
    contentType = headers.getValue("Content-Type");
    // Without a ';' find gives npos, and min turns that into the full length. "text/xml;
    // charset=utf-8" is cut to "text/xml".
    contentType.resize(std::min(contentType.find(';'), contentType.size()));
    lowercaseAscii(contentType.data());
    const std::string value = headers.getValue("X-Permitted-Cross-Domain-Policies");
    return applyHeaderMetaPolicy(value.empty() ? headers.getValue("Permitted-Cross-Domain-Policies") : value);
}

bool PolicyFile::hasAcceptableType() const {
    return contentType.starts_with("text/") || contentType == "application/xml" ||
           contentType == "application/xhtml+xml";
}

bool PolicyFile::hasPolicyType() const {
    return contentType == "text/x-cross-domain-policy" || contentType == "text/cross-domain-policy";
}

bool PolicyFile::judgeByMetaPolicy() {
    MetaPolicy& policy = metaPolicy();
    // The first file judged on a server without a policy settles its default. The mark kByDefault
    // lets a later header or master file replace it.
    if (policy.value == kUnset) {
        policy = {hasPolicyType() ? kByContentType : kMasterOnly, MetaPolicy::kByDefault};
        log(Player::kWarning,
            hasPolicyType() ? Message::kPolicyDefaultByContentType : Message::kPolicyDefaultMasterOnly);
    }
    // The query goes first, so that its slashes are not taken for the path's:
    // "/a.txt?x=/crossdomain.xml" must not pass for a file named crossdomain.xml.
    const std::string place = finalUrl.substr(0, finalUrl.find('?'));
    const bool counts =
        policy.value == kAll || (policy.value == kByContentType && hasPolicyType()) ||
        (policy.value == kMasterOnly && isMaster) ||
        (policy.value == kByFtpFilename && equalsNoCase(&place[place.rfind('/')], "/crossdomain.xml"));
    if (counts) return true;
    // A master file that itself says "none" is turned away by its own word, which is an error only
    // if it also holds grants.
    if (!isMaster || policy.value != kNoFile || policy.source != MetaPolicy::kFromMasterFile) {
        log(Player::kError, Message::kPolicyNotPermitted, metaPolicyName(policy.value));
    } else if (hasGrants()) {
        log(Player::kError, Message::kPolicyGrantsOfNoFile);
    }
    return false;
}
