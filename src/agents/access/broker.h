#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/needs_input.h"
#include "agents/access/permission_terms.h"
#include "base/queue.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

class RulesetInForce;

// In whose name an agent asks: a run's, or that of a chat.
struct Asker {
  std::string genKey;      // the generation on whose stream the user sees the question; for a run its id
  std::string sessionKey;  // what is allowed for the session holds for all with this key; a run's conversation, if any
  PermissionPosture posture = "auto";
  std::string worktreeDir;                               // without one, every path counts as outside
  std::string needsInputURL = {}, needsInputToken = {};  // whom to tell when nobody sees the question
  bool unattended = false;                     // nobody is expected to answer: what no one sees on the stream is denied
  Account account = {};                        // under which its work began; empty for that of this moment
  std::vector<std::string> neverUnasked = {};  // tools that no rule allows now: the user is asked each time instead
  bool leavesSandbox = false;                  // the agent's own, for this call
};

struct PermissionDecision {
  PermissionVerdict verdict = "deny";  // "allow" or "deny"
  std::string scope = {};              // "session": calls alike will be allowed without a question
  std::string reason = {};
  std::string answer = {};      // to a question
  ToolInput updatedInput = {};  // the arguments as the user has changed them; empty when they stand

  bool allowed() const { return verdict == "allow"; }

  void members(auto&& json) {
    json("verdict", verdict);
    json("scope", scope, json::OmitEmpty);
    json("reason", reason, json::OmitEmpty);
    json("answer", answer, json::OmitEmpty);
    json("updatedInput", updatedInput, json::OmitEmpty);
  }
};

// Stands between the agents and the user. What the rules settle is decided at once; all else is shown on the asker's
// stream and held until the user decides, the run is stopped, or the asker's context ends. Only a rule or the user
// allows anything: whatever fails is a "deny". Any thread may call.
class Broker {
 public:
  explicit Broker(Bridge& bridge, NeedsInputNotice::Waits waits = {});
  ~Broker();

  // In whose name the agent of this run asks; none when the run doesn't exist or has ended.
  using WhoAsks = std::function<std::optional<Asker>(std::string_view runID)>;
  Room room(WhoAsks whoAsks = {});  // else only chats ask

  // Whether the tool may be called with these arguments. Blocks until that is decided. For a shell command the tool is
  // "Bash" and the argument "command": {{"command", {json::encode(line)}}}.
  PermissionDecision ask(const Context& context, const Asker& asker, const std::string& tool, const ToolInput& input);

  // For a call that the user is asked about elsewhere, as on the page of an AI session. What the rules or an earlier
  // word settle is "allow" or "deny"; else it is "ask", with the scope that the user's word may have. The reason of
  // that is told where it holds in every posture.
  PermissionDecision settle(const Asker& asker, const std::string& tool, const ToolInput& input) const;
  void allowForSession(const Asker& asker, const std::string& tool, const ToolInput& input);  // the user's word there

  // Puts a question to the user, whatever the rules are; only `answer` of the decision counts. Blocks as ask() does.
  PermissionDecision askUser(const Context& context, const Asker& asker, const std::string& question,
                             const std::vector<std::string>& options = {});

  // The user's word on a request. False when none of that id waits any more.
  bool resolve(std::string_view reqID, PermissionDecision decision);

  // Denies all that waits under the key, because its run was stopped. Returns how many there were.
  std::size_t cancelGen(std::string_view genKey);

  // Whether something waits under the key, whoever is signed in now.
  bool isAsking(std::string_view genKey) const;

  // What waits there for the account that is signed in now, oldest first: each the server-sent event that showed it,
  // for those who attach later.
  std::vector<std::string> pendingFor(std::string_view genKey) const;

 private:
  // What the user has allowed for a session: whose, which, and what calls.
  struct Grant {
    Account account;
    std::string sessionKey, signature;

    auto operator<=>(const Grant&) const = default;
  };
  struct Judged;
  struct Question;
  struct Pending;

  Account accountFor(const Asker& asker) const;
  Judged judge(const Asker& asker, const std::string& tool, const ToolInput& input) const;
  PermissionDecision hold(const Context& context, const Asker& asker, Question question);
  void allowAlike(const Grant& grant);                     // with `mutex_` held
  bool withdraw(const std::shared_ptr<Pending>& pending);  // false when it has been decided

  Bridge& bridge_;
  const std::unique_ptr<RulesetInForce> rules_;
  const NeedsInputNotice::Waits waits_;
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<Pending>> pending_;  // oldest first
  std::set<Grant> allowlist_;
};

}  // namespace pelora::agents
