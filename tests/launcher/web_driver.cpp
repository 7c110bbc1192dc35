/*
 * Speaks the WebDriver protocol, JSON over HTTP, with a WebKitWebDriver process that it starts on
 * a free local port. The constructor waits for the server and opens a session, whose address
 * prefixes the later requests. Clicks and scripts each become blocking requests, and reading text
 * is a script too. Failures surface as exceptions from the one request function, except where a
 * poll or the destructor swallows them.
 */
#include "web_driver.h"

#include <fmt/core.h>
#include <libsoup/soup.h>

#include <nlohmann/json.hpp>

#include "free_port.h"

namespace orrun::test {
namespace {

using nlohmann::json;

// Returns the reply's "value".
json Request(const char* method, const std::string& address, const json& body = nullptr) {
  // Without a proxy, so that the user's proxy settings cannot divert requests to the local driver.
  g_autoptr(GProxyResolver) direct = g_simple_proxy_resolver_new(nullptr, nullptr);
  g_autoptr(SoupSession) session =
      soup_session_new_with_options("proxy-resolver", direct, "timeout", 120, nullptr);
  g_autoptr(SoupMessage) message = soup_message_new(method, address.c_str());
  // Null means no body at all. A command without parameters still needs an empty object, which
  // Click passes.
  if (!body.is_null()) {
    const std::string text = body.dump();
    g_autoptr(GBytes) bytes = g_bytes_new(text.data(), text.size());
    soup_message_set_request_body_from_bytes(message, "application/json", bytes);
  }
  g_autoptr(GError) error = nullptr;
  // Null only if no reply came. An HTTP error still gives a reply, and is handled by its status
  // below.
  g_autoptr(GBytes) reply = soup_session_send_and_read(session, message, nullptr, &error);
  if (!reply) throw std::runtime_error(address + ": " + error->message);
  gsize size;
  const auto* data = static_cast<const char*>(g_bytes_get_data(reply, &size));
  // Read before the status is checked, because WebDriver puts the details of an error under
  // "value" as well.
  const json value = json::parse(data, data + size).at("value");
  if (soup_message_get_status(message) != SOUP_STATUS_OK) {
    throw std::runtime_error(fmt::format("{} {}: {}", address, body.dump(), value.dump()));
  }
  return value;
}

bool Succeeds(const std::function<void()>& request) {
  try {
    request();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

WebDriver::WebDriver(const qel::test::VirtualDisplay& display, const std::string& program,
                     const std::vector<std::string>& environment) {
  const int port = qel::test::FindFreePort();
  const std::string server = fmt::format("http://127.0.0.1:{}", port);
  driver_ = display.Start({"WebKitWebDriver", fmt::format("--port={}", port)}, environment);
  // The driver needs a moment before it listens. The result can be ignored: if it never answers,
  // the session request below throws, with the driver's output added.
  qel::test::WaitUntil([&] { return Succeeds([&] { Request("GET", server + "/status"); }); });
  json body;
  body["capabilities"]["alwaysMatch"]["webkitgtk:browserOptions"] = {{"binary", program},
                                                                     {"args", json::array()}};
  try {
    const std::string id = Request("POST", server + "/session", body).at("sessionId");
    session_ = server + "/session/" + id;
  } catch (const std::exception& error) {
    throw std::runtime_error(fmt::format("{}\n{}", error.what(), driver_->Output()));
  }
}

// The window may be closed already.
WebDriver::~WebDriver() {
  // A destructor must not throw, so a failure is dropped. The driver process still exists here, as
  // members are destroyed after this body.
  Succeeds([&] { Request("DELETE", session_); });
}

// The driver's own request for this takes an element with "overflow: hidden" for invisible.
std::string WebDriver::Text(const std::string& selector) const {
  // Dumping the selector as JSON makes it a JavaScript string literal with its quotes escaped.
  // Parsing undoes the JSON that Evaluate returns; the '' keeps that from being null, which would
  // not convert to a string.
  return json::parse(Evaluate("const element = document.querySelector(" + json(selector).dump() +
                              "); return element?.checkVisibility() ? element.innerText : ''"));
}

void WebDriver::Click(const std::string& selector) const {
  // The reply is an object with a single member, whose value is the element's id; front() takes it
  // without its name. A missing element throws here at once, so callers wait first where it may
  // appear late.
  const json element =
      Request("POST", session_ + "/element", {{"using", "css selector"}, {"value", selector}});
  Request("POST", session_ + "/element/" + element.front().get<std::string>() + "/click",
          json::object());
}

std::string WebDriver::Evaluate(const std::string& script) const {
  return Request("POST", session_ + "/execute/sync", {{"script", script}, {"args", json::array()}})
      .dump();
}

}  // namespace orrun::test
