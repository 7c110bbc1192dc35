// The launcher's page. It can start programs and it shows file names and tool output, so text from
// outside only ever goes into textContent.
"use strict";

const MAX_LOG_LINES = 4000;

// In milliseconds. Longer than a double click, and than the delay before a held key repeats.
const SETTLING_TIME = 1000;

const STEP_TEXTS = {
  msvc: "Downloading Microsoft libraries (once)",
  configure: "Preparing the build",
  compile: "Compiling the game",
  setup: "Setting up tools",
  patch: "Patching SDK",
};

const LICENSE_QUESTION = {
  title: "Microsoft license",
  text:
    "Building the game needs Microsoft's C++ library and Windows SDK. They are downloaded once " +
    "from Microsoft (about 700 MB) and used only to build the game on this PC.\n\n" +
    "By continuing you accept Microsoft's license terms for the Build Tools for Visual Studio " +
    "2022 (https://visualstudio.microsoft.com/license-terms/).",
  accept: "Accept and build",
  cancel: "Cancel",
};

const state = {
  status: null, // the last reply to get_status
  busy: null, // the running task: "extract" or "build"
  stepText: "",
  error: "",
  logLines: [],
};

const $ = (id) => document.getElementById(id);

// Resolves to the command's reply, or rejects with an Error whose message is meant for the user.
async function invoke(command, args = {}) {
  const request = JSON.stringify({ command, arguments: args });
  return JSON.parse(await window.webkit.messageHandlers.launcher.postMessage(request));
}

// The second click of a double click arrives before the dialog that the first one opens is modal.
let isDialogOpen = false;

// Resolves to null if another dialog is open.
async function showDialog(command, args) {
  if (isDialogOpen) return null;
  isDialogOpen = true;
  try {
    return await invoke(command, args);
  } finally {
    isDialogOpen = false;
  }
}

// Replies can overtake each other; only that to the newest request counts.
let newestRefresh = 0;

async function refresh() {
  const request = ++newestRefresh;
  try {
    const status = await invoke("get_status");
    if (request !== newestRefresh) return;
    state.status = status;
  } catch (error) {
    state.error = error.message;
  }
  renderHome();
  renderSettings();
}

// Home screen

function missingTools() {
  return state.status.prereqs.filter((prereq) => !prereq.ok);
}

// The status line, the main button (disabled without an action) and the link below it.
function homeView() {
  const { status, busy, stepText } = state;
  if (!status) return { line: "Checking...", button: "..." };
  if (!status.repo_root) {
    return { line: "Game folder not found. Set it in Settings.", button: "Play" };
  }
  if (busy) {
    return { line: stepText || "Working...", button: busy === "build" ? "Building" : "Preparing" };
  }
  if (status.game_state !== "ok") {
    return {
      line:
        status.game_state === "wrong"
          ? "These game files are not the supported version."
          : "Choose your Xbox 360 disc image to begin.",
      button: "Choose disc",
      action: chooseDisc,
      link: "Use an extracted folder instead",
      linkAction: chooseExtractedFolder,
    };
  }
  if (status.built) {
    return { line: "Ready.", button: "Play", action: play, link: "Rebuild", linkAction: build };
  }
  if (missingTools().length > 0) {
    return { line: "Install the missing tools below, then build.", button: "Build" };
  }
  return {
    line: "Game files ready. The first build takes a while.",
    button: "Build",
    action: build,
  };
}

function showText(element, text) {
  element.hidden = !text;
  element.textContent = text ?? "";
}

function renderHome() {
  const view = homeView();
  $("status").textContent = view.line;
  $("main-button").textContent = view.button;
  $("main-button").disabled = !view.action;
  $("main-button").onclick = view.action;
  showText($("alternative"), view.link);
  $("alternative").onclick = view.linkAction;
  $("progress").hidden = !state.busy;
  showText($("error"), state.error);
  renderMissingTools();
  renderLogLink();
}

function renderMissingTools() {
  const tools = state.status && !state.busy && !state.status.built ? missingTools() : [];
  const items = tools.map((tool) => {
    const item = document.createElement("li");
    item.textContent = tool.name;
    item.title = tool.detail;
    return item;
  });
  $("missing").replaceChildren(...items);
  $("missing").hidden = items.length === 0;
}

function renderLogLink() {
  const offered = state.busy || (state.error && state.logLines.length > 0);
  if (!offered) $("log").hidden = true;
  $("toggle-log").hidden = !offered;
  $("toggle-log").textContent = $("log").hidden ? "Show log" : "Hide log";
  $("home").classList.toggle("with-log", !$("log").hidden);
}

// Follows the end of the log, unless the reader has scrolled away from it.
function drawLog() {
  const log = $("log");
  const top = log.scrollTop;
  const atEnd = log.scrollHeight - top - log.clientHeight <= 30;
  log.textContent = state.logLines.join("\n");
  log.scrollTop = atEnd ? log.scrollHeight : top;
}

function toggleLog() {
  $("log").hidden = !$("log").hidden;
  renderLogLink();
  if (!$("log").hidden) drawLog();
}

// Without a percentage the bar is indeterminate.
function showProgress({ percent, text } = {}) {
  const known = typeof percent === "number";
  $("bar").classList.toggle("indeterminate", !known);
  $("bar-fill").style.width = known ? `${Math.min(Math.max(percent, 1), 100).toFixed(1)}%` : "";
  $("progress-text").textContent = known ? `${Math.trunc(percent)}%  ${text}` : "";
}

function showError(error) {
  state.error = error.message;
  renderHome();
}

// From here on the task's events drive the screen.
async function runTask(task, command, args) {
  Object.assign(state, { busy: task, stepText: "", error: "", logLines: [] });
  showProgress();
  $("log").textContent = "";
  renderHome();
  try {
    await invoke(command, args);
  } catch (error) {
    state.busy = null;
    showError(error);
  }
}

async function chooseDisc() {
  const path = await showDialog("choose_file", {
    title: "Choose your Orrun: Velkadia disc image",
    filter: "Xbox 360 disc image",
    extensions: ["iso", "xiso"],
  });
  if (path) await runTask("extract", "start_extract", { path, folder: false });
}

async function chooseExtractedFolder() {
  const path = await showDialog("choose_folder", { title: "Choose the extracted game folder" });
  if (path) await runTask("extract", "start_extract", { path, folder: true });
}

async function build() {
  if (state.status.needs_license) {
    if (!(await showDialog("ask", LICENSE_QUESTION))) return;
    try {
      await saveSettings({ msvc_license: true });
    } catch (error) {
      showError(error);
      return;
    }
    state.status.needs_license = false;
  }
  await runTask("build", "start_build");
}

// The button stays enabled, so another click or tap before the game shows would start a second one
// on the same saves.
let lastPlayClick = -Infinity;

async function play() {
  const isRepeated = performance.now() - lastPlayClick < SETTLING_TIME;
  lastPlayClick = performance.now();
  if (isRepeated) return;
  state.error = "";
  try {
    await invoke("play");
  } catch (error) {
    lastPlayClick = -Infinity;
    state.error = error.message;
  }
  renderHome();
}

// Settings screen

const segmentButtons = document.querySelectorAll(".segments button");
const settingOf = (button) => button.parentElement.dataset.setting;

function renderSettings() {
  if (!state.status) return;
  const { settings, auto_fps, refresh_hz, repo_root } = state.status;
  for (const button of segmentButtons) {
    button.setAttribute("aria-pressed", settings[settingOf(button)] === JSON.parse(button.value));
  }
  $("auto-fps").textContent = `Auto (${auto_fps})`;
  $("auto-fps").title = refresh_hz ? `Your monitor runs at ${refresh_hz} Hz` : "";
  $("native").setAttribute("aria-checked", settings.native_primary);
  $("repo-root").textContent = repo_root ?? "Not found";
}

async function saveSettings(change) {
  const settings = await invoke("save_settings", {
    settings: { ...state.status.settings, ...change },
  });
  state.status.settings = settings;
}

async function changeSetting(change) {
  if (!state.status) return;
  showText($("settings-error"), "");
  try {
    await saveSettings(change);
  } catch (error) {
    showText($("settings-error"), error.message);
    return;
  }
  renderSettings();
  await refresh();
}

async function chooseGameFolder() {
  const path = await showDialog("choose_folder", { title: "Choose the Orrun: Velkadia folder" });
  if (path) await changeSetting({ repo_root: path });
}

function showSettings(shown) {
  $("settings").hidden = !shown;
  $("home").hidden = shown;
  $("open-settings").hidden = shown;
}

// Events from the launcher

function onStep({ task, step, state: stepState, message }) {
  if (stepState === "running") {
    showProgress();
    const text = task === "extract" ? message : (STEP_TEXTS[step] ?? message);
    state.stepText = text.replace(/\.*$/, "...");
  } else if (stepState === "failed") {
    state.error = message;
  }
  renderHome();
}

function onLogLines(lines) {
  state.logLines = state.logLines.concat(lines).slice(-MAX_LOG_LINES);
  // Lines are batched, so those of a task that failed at once arrive after it has finished.
  renderLogLink();
  if (!$("log").hidden) drawLog();
}

function onTaskFinished() {
  state.busy = null;
  state.stepText = "";
  refresh();
}

function listen(name, handler) {
  window.addEventListener(name, (event) => handler(event.detail));
}

// By the page's clock. That of a key event is the display server's.
let focusTime = -Infinity;

// The key that ended the game or closed a dialog may still be held, or tapped again, when the
// launcher gets the keyboard back. Neither that nor a key that repeats may press a button.
function ignoreStrayKey(event) {
  if (event.key !== "Enter" && event.key !== " ") return;
  const isSettled = document.hasFocus() && performance.now() - focusTime >= SETTLING_TIME;
  if (event.repeat || !isSettled) event.preventDefault();
}

window.addEventListener("focus", () => (focusTime = performance.now()));
window.addEventListener("keydown", ignoreStrayKey);

$("open-settings").onclick = () => showSettings(true);
$("back").onclick = () => showSettings(false);
$("toggle-log").onclick = toggleLog;
$("native").onclick = () => changeSetting({ native_primary: !state.status?.settings.native_primary });
$("change-folder").onclick = chooseGameFolder;
$("open-logs").onclick = () => invoke("open_log_dir").catch(() => {});
for (const button of segmentButtons) {
  button.onclick = () => changeSetting({ [settingOf(button)]: JSON.parse(button.value) });
}

listen("progress", showProgress);
listen("step", onStep);
listen("log-lines", onLogLines);
listen("task-finished", onTaskFinished);
refresh();
