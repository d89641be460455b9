/*
 * Runs the page client in a script engine where made-up objects take the place of a browser's
 * window. The script posts its messages into the list "sent" and the tests note what they see in
 * "said", and take reads and empties either list. The address of the page decides whether the
 * client shows itself at all.
 */
#include <gtest/gtest.h>
#include <jsc/jsc.h>

#include "shell/embedded.h"
#include "shell/pages/access.h"

namespace pelora::shell {
namespace {

// A page that is made up around the page client, in a script engine without a window.
class MadeUpPage {
 public:
  explicit MadeUpPage(const std::string& address) : context_(::jsc_context_new()) {
    run(R"(
      var window = globalThis, sent = [], said = [], reply = () => 'null';
      var reportError = (error) => said.push('error ' + error.message);
      var btoa = (text) => `<${Array.from(text, (c) => c.charCodeAt(0))}>`;
      window.webkit = { messageHandlers: { pelora: {
        postMessage: async (message) => { sent.push(message); return reply(); },
      } } };
    )");
    // The protocol keeps its colon, as in a browser: "pelora-app:" and "localhost".
    auto scheme = address.find("//");
    run(fmt::format("var location = {{ protocol: '{}', host: '{}' }};", address.substr(0, scheme),
                    address.substr(scheme + 2)));
    // The embedded script is a function, called here with the key and the addresses of the app's
    // own pages.
    run(fmt::format("({})('KEY', ['pelora-app://localhost', 'http://localhost:3001'])", embedded::pageClient));
  }
  ~MadeUpPage() { ::g_object_unref(context_); }
  // The destructor gives back one reference, so a copy would give it back twice.
  MadeUpPage(const MadeUpPage&) = delete;
  MadeUpPage& operator=(const MadeUpPage&) = delete;

  // The text of what the script gives. Promises that can go on have done so by then.
  std::string run(const std::string& script) {
    g_autoptr(JSCValue) value = ::jsc_context_evaluate(context_, script.c_str(), -1);
    if (auto* exception = ::jsc_context_get_exception(context_)) return ::jsc_exception_get_message(exception);
    // Freed on return, after the text has been copied into the result.
    g_autofree char* text = ::jsc_value_to_string(value);
    return text;
  }

  // What was sent or said since the last time.
  std::string take(const std::string& list) { return run(list + ".splice(0).join('; ')"); }

 private:
  JSCContext* context_;
};

TEST(PageClient, CallsWithTheKeyAndPacksBytes) {
  MadeUpPage page("pelora-app://localhost");
  page.run("reply = () => '{\"a\":[1]}'; pelora.invoke('one').then((answer) => said.push(answer.a[0]))");
  // A message is a line of JSON with key and command, then the arguments as JSON, which are {} if
  // none were given.
  EXPECT_EQ(page.take("sent"), "{\"key\":\"KEY\",\"command\":\"one\"}\n{}");
  EXPECT_EQ(page.take("said"), "1");

  // The view shares its buffer with all four bytes, but must be packed as its own two, 200 and 3.
  page.run(
      "var bytes = new Uint8Array([0, 200, 3, 4]);"
      "pelora.invoke('two', { list: [1], view: bytes.subarray(1, 3), whole: bytes.buffer })");
  EXPECT_EQ(page.take("sent"),
            "{\"key\":\"KEY\",\"command\":\"two\"}\n"
            R"({"list":[1],"view":{"$bytes":"<200,3>"},"whole":{"$bytes":"<0,200,3,4>"}})");

  // The caller gets the message as a plain string, not as an Error.
  page.run(
      "reply = () => { throw new Error('no such thing') }; pelora.invoke('x').catch((e) => said.push(typeof e, e))");
  EXPECT_EQ(page.take("said"), "string; no such thing");
}

TEST(PageClient, HandsEventsToWhoeverListens) {
  MadeUpPage page("http://localhost:3001");
  page.run(
      "var stop; pelora.listen('x', ({ payload }) => said.push('first ' + payload)).then((s) => { stop = s });"
      "pelora.listen('x', () => { throw new Error('oops') });"
      "pelora.listen('x', ({ event, payload }) => said.push(event + payload.b))");
  // The payloads arrive as JSON text and are parsed for the listeners. One that throws is reported
  // and doesn't keep the event from the next. Nobody listens for 'y', which is passed over.
  page.run(forOwnPages(R"(pelora.receive([['x', '{"b":5}'], ['y', '1']]))"));
  EXPECT_EQ(page.take("said"), "first [object Object]; error oops; x5");
  // stop takes away the first listener and leaves the other two.
  page.run("stop(); pelora.receive([['x', '{}']])");
  EXPECT_EQ(page.take("said"), "error oops; xundefined");
}

TEST(PageClient, IsNotThereForStrangers) {
  // Another host, another port and another scheme: any of these makes a page a stranger.
  for (std::string address : {"https://pelora.tovrin.com", "http://localhost:3002", "https://localhost:3001"}) {
    MadeUpPage page(address);
    EXPECT_EQ(page.run("typeof window.pelora"), "undefined") << address;
    // What forOwnPages wraps must do nothing here, even when it is run in such a page.
    page.run(forOwnPages("said.push('secret')"));
    EXPECT_EQ(page.take("said"), "") << address;
  }
}

}  // namespace
}  // namespace pelora::shell
