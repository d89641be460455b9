#pragma once

#include <functional>
#include <string>

#include "base/context.h"
#include "base/process.h"

// By which way other machines are reached now: laptops change networks while this process runs.
namespace pelora::http {

// The proxy for calls to a web address, "http://name:password@host:3128"; empty when there is none. This process's
// variables name it or, where they name none at all, the desktop's settings.
std::string proxyFor(const Context& context, const std::string& url);

// For a process that others have started without these variables: who is asked first. No answer: nobody is there.
using AskForProxy = std::function<Result<std::string>(const Context& context, const std::string& url)>;
void askForProxies(AskForProxy ask);  // before the first call

// The variables that lead programs the same way, and to this machine without a proxy. Empty when none is needed.
Variables proxyVariables();

// Whether a script would name the proxies, but says nothing, as outside of its company's network: there are none then.
bool areProxiesSilent(const Context& context);

// Lets a web view go by this process's variables, where they name a proxy. Before the first thread.
void settleProxies();

}  // namespace pelora::http
