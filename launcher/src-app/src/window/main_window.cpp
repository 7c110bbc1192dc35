/*
 * Opens the launcher's window around a single web view and runs the GTK main loop until the
 * process ends. run_window_mode creates the view, the window and the bridge before it loads the
 * page, so that the page's first message finds its handler. Closing the window, a close by the
 * page and the ending signals all lead to close_window.
 */
#include "window/main_window.h"

#include <glib-unix.h>
#include <webkit2/webkit2.h>

#include <cstdlib>

#include "child_process.h"
#include "error.h"
#include "quit.h"
#include "window/bridge.h"
#include "window/page_files.h"

namespace orrun {
namespace {

// The page's own background, so that nothing flashes while it loads. Until the web view draws, the
// window around it shows.
constexpr GdkRGBA kBackground = {12 / 255.0, 13 / 255.0, 15 / 255.0, 1};
// The same colour as kBackground, so change both together.
constexpr char kWindowStyle[] = "window { background: rgb(12, 13, 15); }";

// The page can start programs, so no other document may ever take its place.
gboolean decide_policy(WebKitWebView*, WebKitPolicyDecision* decision,
                       WebKitPolicyDecisionType type) {
  // FALSE leaves responses to WebKit's default. The other types, navigations and new windows, come
  // with a navigation decision, which the cast below relies on.
  if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
  WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
      WEBKIT_NAVIGATION_POLICY_DECISION(decision));
  const std::string_view address =
      webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
  // The whole address must match, so even kPageAddress with a query added is refused. A new window
  // is refused for every address.
  if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && address == kPageAddress) {
    webkit_policy_decision_use(decision);
  } else {
    webkit_policy_decision_ignore(decision);
  }
  return TRUE;
}

// Gives a WebDriver session the one existing view.
void start_automation(WebKitWebContext*, WebKitAutomationSession* session, WebKitWebView* view) {
  g_autoptr(WebKitApplicationInfo) info = webkit_application_info_new();
  webkit_application_info_set_name(info, "orrun_launcher");
  webkit_automation_session_set_application_info(session, info);
  // WebKit accepts only a view that was created as controlled by automation, as create_web_view
  // does.
  const auto use_view = +[](WebKitAutomationSession*, WebKitWebView* view) { return view; };
  g_signal_connect(session, "create-web-view", G_CALLBACK(use_view), view);
}

WebKitWebView* create_web_view() {
  // WebKitWebDriver sets this variable for the program that it starts.
  const gboolean automated = g_getenv("WEBKIT_INSPECTOR_SERVER") != nullptr;
  // An ephemeral context keeps the page's data in memory and writes none to the disk.
  WebKitWebContext* context = webkit_web_context_new_ephemeral();
  serve_page_files(context);
  // Whether automation controls a view can be set only at its construction, hence g_object_new
  // with properties.
  auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context,
                                            "is-controlled-by-automation", automated, nullptr));
  if (automated) {
    // Connected before automation is allowed, so that no session starts without being given the
    // view.
    g_signal_connect(context, "automation-started", G_CALLBACK(start_automation), view);
    webkit_web_context_set_automation_allowed(context, TRUE);
  }
  webkit_web_view_set_background_color(view, &kBackground);
  g_signal_connect(view, "decide-policy", G_CALLBACK(decide_policy), nullptr);
  // No context menu: its Reload would make the page forget a running task.
  g_signal_connect(view, "context-menu", G_CALLBACK(gtk_true), nullptr);
  return view;
}

GtkWindow* create_window(WebKitWebView* view) {
  g_object_set(gtk_settings_get_default(), "gtk-application-prefer-dark-theme", TRUE, nullptr);
  GtkWindow* window = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
  gtk_window_set_role(window, "main");
  gtk_window_set_title(window, "Orrun: Velkadia");
  gtk_window_set_position(window, GTK_WIN_POS_CENTER);
  gtk_window_set_default_size(window, 760, 540);
  // The minimum is set on the view, so the page keeps 600 by 460 however far the window is shrunk.
  gtk_widget_set_size_request(GTK_WIDGET(view), 600, 460);
  g_autoptr(GtkCssProvider) style = gtk_css_provider_new();
  gtk_css_provider_load_from_data(style, kWindowStyle, -1, nullptr);
  gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window)),
                                 GTK_STYLE_PROVIDER(style),
                                 GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view));
  return window;
}

[[noreturn]] void close_window(GtkWidget* window) {
  // At once, although the end of a build can take seconds.
  gtk_widget_hide(window);
  // The main loop does not run again, so the request to hide the window must be sent now.
  gdk_display_flush(gdk_display_get_default());
  quit(EXIT_SUCCESS);
}

}  // namespace

void run_window_mode() {
  if (!gtk_init_check(nullptr, nullptr)) throw Error("No display could be opened.");
  isolate_tools();
  WebKitWebView* view = create_web_view();
  GtkWindow* window = create_window(view);
  // Lives on this stack frame, which is not left once the main loop starts, because quit does not
  // return.
  Bridge bridge(window, view);

  // The swapped connections pass the window as the first argument. The same signature suits
  // g_unix_signal_add, so one function serves all three.
  const auto on_close = +[](gpointer window) -> gboolean { close_window(GTK_WIDGET(window)); };
  g_signal_connect_swapped(window, "delete-event", G_CALLBACK(on_close), window);
  g_signal_connect_swapped(view, "close", G_CALLBACK(on_close), window);
  // GLib calls this from the main loop and not inside the signal handler, where GTK calls would
  // not be allowed.
  for (const int signal : ending_signals()) g_unix_signal_add(signal, on_close, window);

  webkit_web_view_load_uri(view, kPageAddress);
  gtk_widget_show_all(GTK_WIDGET(window));
  gtk_widget_grab_focus(GTK_WIDGET(view));
  gtk_main();
  quit(EXIT_SUCCESS);
}

}  // namespace orrun
