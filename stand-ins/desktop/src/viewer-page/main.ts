// The viewer: shows the running app in a browser, and sends the member's input back.
import type { Layer, ToViewer, ViewerState } from "../remote/messages.ts";
import { createDialogs } from "./dialogs.ts";
import { button, byId, element, whenChanged } from "./dom.ts";
import { focusApp, forwardKeyboard } from "./keyboard.ts";
import { connect } from "./link.ts";
import { createMenuBar } from "./menu-bar.ts";
import { createNotifications, noteWhatHappened, showNote } from "./notices.ts";
import { forwardDrops, forwardPointer } from "./pointer.ts";
import { createStage } from "./stage.ts";
import { createWindowList } from "./window-list.ts";

const TROUBLES = { crashed: "This page has crashed.", hanging: "This page isn't responding." };

const stage = createStage();
const showMenu = createMenuBar();
const showWindows = createWindowList();
const showDialog = createDialogs();
const showNotifications = createNotifications();
/**
 * Text and page are compared together, so the cover is rebuilt only when one of them changes.
 * Without a text it is hidden; without a page it has no Reload button.
 */
const showCover = whenChanged(([text, pageId]: [text?: string, pageId?: number]) => {
  const reload = () => {
    send({ kind: "revive", pageId: pageId! });
    focusApp();
  };
  byId("cover").hidden = !text;
  byId("cover").replaceChildren(
    element("p", {}, text),
    pageId ? button("Reload", "primary", reload) : "",
  );
});

function showState(state: ViewerState, whyEmpty = "No window is open.") {
  const front = state.windows.find(({ focused }) => focused);
  // The first layer is taken as the window's page: its address and its trouble are the ones shown.
  const page: Layer | undefined = front?.layers[0];
  document.title = front?.title ?? state.appName;
  document.documentElement.style.colorScheme = state.isDark ? "dark" : "light";
  byId("address").textContent = front?.foreign ? `Your browser, outside the app: ${page?.url}` : "";
  stage.show(state.windows);
  showMenu(front?.foreign ? [] : state.menu);
  showWindows(state);
  showDialog(state);
  showNotifications(state.open);
  // Without a focused window, a list that isn't empty means they are all minimised; an empty one
  // shows the reason the caller gave.
  if (!front) showCover([state.windows.length > 0 ? "Every window is minimised." : whyEmpty]);
  else showCover(page?.trouble ? [TROUBLES[page.trouble], page.pageId] : []);
}

function onMessage(message: ToViewer) {
  if (message.kind === "state") showState(message.state);
  if (message.kind === "happened") noteWhatHappened(message.entry);
  // Browsers refuse to write to the clipboard from a page without focus, so a copy made meanwhile
  // is left out.
  if (message.kind === "copied" && document.hasFocus())
    void navigator.clipboard.writeText(message.text);
  if (message.kind === "pointer") {
    const canvas = stage.canvasOf(message.pageId);
    canvas.style.cursor = message.cursor;
    canvas.title = message.tooltip;
  }
}

function tellScreen() {
  // The stage is fitted before it is measured, so that the size sent is the new one.
  stage.fit();
  send({ kind: "screen", screen: stage.screen() });
}

const darkScheme = matchMedia("(prefers-color-scheme: dark)");
/**
 * The listeners use `send` themselves. That works because socket events come in a later turn,
 * after connect has returned.
 */
const send = connect({
  onOpen: tellScreen,
  onMessage,
  // "drawn" is sent even if drawing failed; the failure itself goes on to the unhandledrejection
  // listener below.
  onPicture: (pageId, picture) =>
    stage.draw(pageId, picture).finally(() => send({ kind: "drawn", pageId })),
  // Runs again at each failed retry. The empty state clears windows, menu and dialogs, and the
  // last title stands in for the app's name.
  onClose() {
    const nothing = { windows: [], menu: [], open: [], home: "" };
    const state = { ...nothing, appName: document.title, isDark: darkScheme.matches };
    showState(state, "The app isn't running. If it restarts itself, it comes back here.");
  },
});

forwardKeyboard(send);
forwardPointer(send, stage);
forwardDrops(send, stage);
addEventListener("resize", tellScreen);
darkScheme.addEventListener("change", tellScreen);
// A click on the viewer's own empty space must not take the keys from the app.
document.querySelector("header")!.addEventListener("mousedown", (event) => {
  // Preventing the default of mousedown keeps the focus where it is. Buttons are left out, so they
  // take the focus as usual.
  if (!(event.target instanceof HTMLButtonElement)) event.preventDefault();
});
// Calls whose promise nobody catches end here, such as a dialog's answer that the control refuses,
// so the member sees the reason.
addEventListener("unhandledrejection", ({ reason }) =>
  showNote("That didn't work", reason?.message),
);
