#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "agents/access/ruleset.h"
#include "base/queue.h"
#include "bridge/bridge.h"
#include "bridge/room.h"

namespace pelora::agents {

// What an agent has asked and nobody has answered, in words for the user. Any thread may call.
class OpenQuestions {
 public:
  void set(const std::string& question, bool isOpen);
  std::string text() const;  // all that are open; empty for none

  // How long the next may wait, if the first may wait so long: half as long for each that has waited in vain since the
  // user's last answer. So a night costs no more than twice that, however often the agent asks.
  Duration patience(Duration first) const { return first / (1 << std::min(inVain_.load(), 16)); }
  void giveUp() { ++inVain_; }

 private:
  mutable std::mutex mutex_;
  std::set<std::string> questions_;
  std::atomic<int> inVain_ = 0;
};

// The run or the chat whose agent asks.
struct Asker {
  std::string genKey;      // of the generation on whose stream the user sees the question; for a run its id
  std::string sessionKey;  // what the user allows for the session holds for all with this key: a run's conversation
  PermissionPosture posture = PermissionPosture::automatic;
  std::string worktreeDir;                               // without one, every path counts as outside
  std::string folder = {};                               // in it, where the agent has begun, if not at its top
  std::vector<std::string> agreedCommands = {};          // by which the user has the work built and tested
  std::string needsInputURL = {}, needsInputToken = {};  // of the service, which calls a user who doesn't watch
  bool unattended = false;                     // a question that nobody sees on the stream is denied, not held
  bool worksOn = false;                        // what nobody answers for minutes is denied, also with the page open
  Account account = {};                        // under which the work began; nobody's: whoever is signed in
  std::vector<std::string> neverUnasked = {};  // tools for which the user is asked each time, whatever the rules allow
  bool leavesSandbox = false;                  // this call runs outside the agent's own sandbox
  std::shared_ptr<OpenQuestions> questions = {};  // notes them, where somebody wants to know
};

struct PermissionDecision {
  PermissionVerdict verdict = PermissionVerdict::deny;
  std::string scope = {};  // "session": similar calls are allowed without a question from now on
  std::string reason = {};
  std::string answer = {};      // to a question
  ToolInput updatedInput = {};  // the arguments as the user has changed them; empty when they stand

  bool allowed() const { return verdict == PermissionVerdict::allow; }

  void members(auto&& json) {
    json("verdict", verdict);
    json("scope", scope, json::OmitEmpty);
    json("reason", reason, json::OmitEmpty);
    json("answer", answer, json::OmitEmpty);
    json("updatedInput", updatedInput, json::OmitEmpty);
  }
};

// Decides whether agents may call their tools. Where no rule allows or denies a call, it is shown on the asker's stream
// and held until the user decides, the run is stopped, or the asker's context ends. Only a rule or the user allows
// anything: whatever fails is a "deny". Any thread may call.
class Broker {
 public:
  // How long nobody may watch a question until the service is notified, and then once more.
  struct Waits {
    Duration first = 25s, again = 600s;
  };
  explicit Broker(Bridge& bridge) : Broker(bridge, Waits()) {}
  Broker(Bridge& bridge, Waits waits) : bridge_(bridge), waits_(waits) {}

  // The asker of a run; none when the run doesn't exist or has ended.
  using WhoAsks = std::function<std::optional<Asker>(std::string_view runID)>;
  Room room(WhoAsks whoAsks = {});  // without it only agents of chats can ask

  // Whether the tool may be called with these arguments. Blocks until that is decided. For a shell command the tool is
  // "Bash" and the argument "command": {{"command", {json::encode(line)}}}.
  PermissionDecision ask(const Context& context, const Asker& asker, const std::string& tool, const ToolInput& input);

  // The same without asking the user, for those who do that themselves, as on the page of an AI session. "ask" comes
  // with the widest scope that the user may choose, and with a reason where a rule of every posture wants the question.
  // "deny" has a scope, too, unless nobody can allow the call.
  PermissionDecision verdictOn(const Asker& asker, const std::string& tool, const ToolInput& input);
  void allowForSession(const Asker& asker, const std::string& tool, const ToolInput& input);  // as the user chose there

  // Puts a question to the user, whatever the rules are; only `answer` of the decision counts. Blocks as ask() does.
  PermissionDecision askUser(const Context& context, const Asker& asker, const std::string& question,
                             const std::vector<std::string>& options = {});

  // The user's decision on a request. False when none of that id waits any more.
  bool resolve(std::string_view reqID, PermissionDecision decision);

  // Denies all that waits under the key, because its run was stopped. Returns how many there were.
  std::size_t cancelGen(std::string_view genKey);

  // Whether something waits under the key, whoever is signed in now.
  bool isAsking(std::string_view genKey) const;

  // The requests that wait there for the account that is signed in now, oldest first: the server-sent events that
  // showed them, for those who attach later.
  std::vector<std::string> pendingFor(std::string_view genKey) const;

 private:
  // What the user has allowed for a session.
  struct Grant {
    Account account;
    std::string sessionKey, signature;

    auto operator<=>(const Grant&) const = default;
  };
  struct Judged;
  struct Question;
  struct Pending;

  Account accountFor(const Asker& asker) const;
  PermissionRuleset rulesFor(const Account& account);
  Judged judge(const Asker& asker, const std::string& tool, const ToolInput& input);
  PermissionDecision hold(const Context& context, const Asker& asker, Question question);
  void notifyService(const Context& answered, const Asker& asker, const Question& question,
                     std::function<bool()> isWatched);
  void allowSimilar(const Grant& grant);                   // with `mutex_` held
  bool withdraw(const std::shared_ptr<Pending>& pending);  // false when it has been decided

  Bridge& bridge_;
  const Waits waits_;
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<Pending>> pending_;  // oldest first
  std::set<Grant> allowlist_;
  std::map<Account, PermissionRuleset> rules_;  // the last that could be read
};

}  // namespace pelora::agents
