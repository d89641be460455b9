#pragma once

#include <string>

// What keys and passwords look like, for all who hide them in texts. The patterns are RE2's, and capture nothing.
namespace pelora {

// A key that tells by itself what it is.
inline constexpr char knownKey[] =
    R"re((?:sk-[\w-]{16,}|gh[opsu]_\w{20,}|github_pat_\w{20,}|glpat-[\w-]{16,}|xox[abp]-[\w-]{10,}|)re"
    R"re(AKIA[A-Z0-9]{16}|eyJ[\w-]{10,}\.[\w-]{10,}\.[\w-]+))re";

// What may become one, or a private key, at the end of a text that goes on.
inline constexpr char knownKeyStart[] = R"re((?:\b(?:[sgxeA]|sk|sk-[\w-]*|g[hil][\w-]*|xo[\w-]*|ey[\w.-]*|AK\w*)|)re"
                                        R"re(-+(?:B[A-Z ]*(?:-+[\w+/=\s:,\\]*(?:-+[A-Z ]*-*)?)?)?))re";

// The end of a name behind which a secret stands: "API_KEY=…", "password: …". In letters of either case.
inline constexpr char secretName[] = R"re((?:(?:api|access|private)[_-]?key|token|secret|password|passphrase))re";

// Private keys become "[redacted]", but not what stands around one.
std::string withoutPrivateKeys(std::string text);

// Known keys, private keys, and logins in addresses and for curl become "[redacted]".
std::string withoutKeys(std::string text);

}  // namespace pelora
