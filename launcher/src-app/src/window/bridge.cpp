/*
 * Carries JSON requests from the page to the launcher's commands and dialogs, and brings replies
 * and events back. A message leaves WebKit's callback through post, is parsed by receive, and is
 * then answered by run, either on the GTK thread or on a detached one. Replies and events go
 * through post as well, so WebKit is called on the GTK thread alone, in the order of queuing.
 */
#include "window/bridge.h"

#include <nlohmann/json.hpp>

#include "commands.h"
#include "text.h"
#include "window/dialogs.h"

namespace orrun {
namespace {

using Action = std::function<void()>;

// Queues the action for the GTK thread, where it is also destroyed. Actions run in order.
void post(Action action) {
  g_idle_add_full(
      G_PRIORITY_DEFAULT_IDLE,
      [](gpointer action) {
        (*static_cast<Action*>(action))();
        // Each action runs once. Removing the source calls the destroy function below, which frees
        // the action.
        return G_SOURCE_REMOVE;
      },
      new Action(std::move(action)), [](gpointer action) { delete static_cast<Action*>(action); });
}

// Of the primary display; 0 when unknown. GTK thread only.
std::uint32_t query_refresh_hz() {
  GdkDisplay* display = gdk_display_get_default();
  GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
  if (!monitor) monitor = gdk_display_get_monitor(display, 0);
  // GDK reports millihertz, and adding 500 rounds to the nearest hertz: 59940 gives 60440 / 1000 =
  // 60.
  const int hertz = monitor ? (gdk_monitor_get_refresh_rate(monitor) + 500) / 1000 : 0;
  return hertz > 1 ? hertz : 0;
}

Json path_or_null(const std::optional<std::string>& path) { return path ? Json(*path) : Json(); }

}  // namespace

// The promise that the page is waiting on. It must be settled exactly once.
class Bridge::Reply {
 public:
  // Both references are needed because the reply is settled after WebKit's callback has returned.
  // Copies of a Reply share them without taking more, and finish releases them. A second settle
  // would release them twice, and a missing one would leave the page waiting.
  Reply(JSCValue* message, WebKitScriptMessageReply* reply)
      : context_(JSC_CONTEXT(g_object_ref(jsc_value_get_context(message)))),
        reply_(webkit_script_message_reply_ref(reply)) {}

  // Settles the promise with what `compute` returns or throws. Any thread may call this.
  void settle(const std::function<Json()>& compute) const {
    try {
      // The result is also turned into text inside the try, so a value that cannot be written as
      // JSON rejects the promise.
      finish(true, to_json_text(compute()));
    } catch (const std::exception& error) {
      finish(false, to_valid_utf8(error.what()));
    }
  }

 private:
  void finish(bool ok, std::string text) const {
    // Copies the Reply, since the caller's may be gone when the action runs.
    post([*this, ok, text = std::move(text)] {
      if (ok) {
        g_autoptr(JSCValue) value = jsc_value_new_string(context_, text.c_str());
        webkit_script_message_reply_return_value(reply_, value);
      } else {
        webkit_script_message_reply_return_error_message(reply_, text.c_str());
      }
      webkit_script_message_reply_unref(reply_);
      g_object_unref(context_);
    });
  }

  JSCContext* context_;
  WebKitScriptMessageReply* reply_;
};

// Members are initialized in the order of their declaration, so view_ is already set if the setup
// hook emits an event.
Bridge::Bridge(GtkWindow* window, WebKitWebView* view)
    : window_(window), view_(view), state_(run_setup_hook(std::bind_front(&Bridge::emit, this))) {
  const auto on_message = +[](WebKitUserContentManager*, JSCValue* message,
                              WebKitScriptMessageReply* reply, Bridge* bridge) -> gboolean {
    const g_autofree char* text = jsc_value_to_string(message);
    // Outside WebKit's callback, because a dialog runs a nested main loop.
    post([bridge, text = std::string(text), reply = Reply(message, reply)] {
      bridge->receive(text, reply);
    });
    // Tells WebKit that the message is handled and that the reply may come later.
    return TRUE;
  };
  WebKitUserContentManager* manager = webkit_web_view_get_user_content_manager(view);
  // Connected before the handler is registered, so that no message arrives unheard.
  g_signal_connect(manager, "script-message-with-reply-received::launcher", G_CALLBACK(on_message),
                   this);
  webkit_user_content_manager_register_script_message_handler_with_reply(manager, "launcher",
                                                                         nullptr);
}

void Bridge::receive(const std::string& message, const Reply& reply) {
  try {
    const Json request = parse_json(message);
    const std::string command = request.at("command");
    // The refresh rate is read while the lambda is created, still on the GTK thread. The rest is
    // captured by value because a worker outlives this call.
    const auto answer = [=, this, refresh_hz = query_refresh_hz()] {
      reply.settle([&] { return run(command, request.at("arguments"), refresh_hz); });
    };
    if (runs_on_worker(command)) {
      std::thread(answer).detach();
    } else {
      answer();
    }
  } catch (const std::exception&) {
    // Rethrows the exception being handled, so that settle turns it into a rejection. It gets here
    // before any reply was made, for example after malformed JSON or a missing "command".
    reply.settle([]() -> Json { throw; });
  }
}

// The dialogs need the GTK thread, so runs_on_worker must be false for their names. A missing
// argument throws and thus rejects the promise.
Json Bridge::run(const std::string& command, const Json& arguments, std::uint32_t refresh_hz) {
  const auto text = [&](const char* name) { return arguments.at(name).get<std::string>(); };
  if (command == "choose_file") {
    const FileFilter filter = {text("filter"), arguments.at("extensions")};
    return path_or_null(choose_file(window_, text("title"), filter));
  }
  if (command == "choose_folder") return path_or_null(choose_folder(window_, text("title")));
  if (command == "ask") {
    return ask(window_, {text("title"), text("text"), text("accept"), text("cancel")});
  }
  return dispatch_command(*state_, {command, arguments, refresh_hz});
}

// The payload holds disc names and tool output, so it is an argument and never part of the script.
void Bridge::emit(const std::string& name, const Json& payload) {
  post([this, name, text = to_json_text(payload)] {
    GVariantDict arguments;
    g_variant_dict_init(&arguments, nullptr);
    g_variant_dict_insert(&arguments, "name", "s", name.c_str());
    g_variant_dict_insert(&arguments, "payload", "s", text.c_str());
    // The finished dictionary has a floating reference. Sinking it makes it ours, for g_autoptr to
    // release.
    g_autoptr(GVariant) dictionary = g_variant_ref_sink(g_variant_dict_end(&arguments));
    webkit_web_view_call_async_javascript_function(
        view_, "window.dispatchEvent(new CustomEvent(name, {detail: JSON.parse(payload)}))", -1,
        dictionary, nullptr, nullptr, nullptr, nullptr, nullptr);
  });
}

}  // namespace orrun
