// The real panel around windows, views and downloads that only record what is done to them.
import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { BrowserChannels } from "@ombrelay/types/desktop/browser";
import type { BrowserWindow, IpcMain, Session, WebContentsView } from "electron";
import type { RequestEvent } from "../../../bridge/handlers.ts";
import { type FakeView, fakeHost, fakeView } from "../../../windows/testing/fake-views.ts";
import { createUnsavedText } from "../../../windows/unsaved-text.ts";
import { createBrowserPanel, type PanelNeeds } from "../panel.ts";

/**
 * Distributes over the union of channels: "ombrelay:browser:show" gives "show", and a channel
 * without the prefix drops out.
 */
type NameOf<Channel> = Channel extends `ombrelay:browser:${infer Name}` ? Name : never;
type Request = NameOf<keyof BrowserChannels>;

/** Two app windows, "app:1", which was used last, and "app:2", which is zoomed to 125 %. */
export async function fakePanel(
  t: TestContext,
  { answer = async () => 0, ...more }: Partial<PanelNeeds> & { answer?(): Promise<number> } = {},
) {
  const folder = await temporaryFolder(t);
  const windows = [fakeHost(), fakeHost(1.25)] as const;
  // Not among `hostWindows`, as it stands for the window that holds agents' tabs while they are
  // out of sight.
  const parking = fakeHost();
  // In order of creation, so a test finds the first tab's view at index 0 and the newest at the
  // end.
  const views: FakeView[] = [];
  const opened: string[] = [];
  const [partition, ipcMain] = [new EventEmitter(), new EventEmitter()];
  const savedTabsFile = join(folder, "browser-tabs.json");

  // The answer is the index of the button pressed in the message box, 0 unless a test passes its
  // own `answer`.
  const unsavedText = createUnsavedText({
    showMessageBox: async () => ({ response: await answer() }),
    language: () => "en",
  });
  // `more` is spread last, so a test can replace any of these needs. One that replaces
  // `createView` has to record its views itself.
  const panel = createBrowserPanel({
    platform: "linux",
    getWindow: () => windows[0],
    windowNamed: (name) => windows[name === "app:2" ? 1 : 0],
    hostWindows: () => [...windows],
    senderWindowName: ({ sender }) => (sender === windows[1].webContents ? "app:2" : "app:1"),
    broadcast() {},
    createWindow: () => parking,
    createView() {
      const view = fakeView();
      views.push(view);
      // What the runtime shows to the member, who accepts it at once.
      const events: EventEmitter = view.webContents;
      // Added before the panel sees the view, so it precedes listeners that the panel appends
      // later. Its true is what tests take for the member's answer.
      events.on("-run-dialog", (_request, reply) => reply(true, ""));
      return view as unknown as WebContentsView;
    },
    tabBridgeScript: "",
    overlayBridgeScript: "",
    overlayUrl: () => "file:///overlay.html",
    isDarkTheme: () => false,
    writeClipboard: async () => {},
    openExternalUrl: async (url) => opened.push(url),
    onDeepLink: (links) => opened.push(...links),
    openArtifactLink: (url) => url.includes("/a/"),
    organisationSwitchedOff: () => false,
    unsavedText,
    clearPartition: async () => {},
    savedTabsFile,
    ...more,
  });
  panel.listenToMenuOverlay(ipcMain as IpcMain);
  const webRequest = { onHeadersReceived() {} };
  // `Object.assign` returns the same emitter, so an event that a test emits on `partition` reaches
  // the listeners that the panel put there.
  panel.handleDownloads(Object.assign(partition, { webRequest }) as unknown as Session);
  // Ends the saving, whose timer would write into the folder again.
  t.after(() => panel.destroy());

  // Calls the channel's handler directly, with an event that has nothing but a sender.
  // `senderWindowName` compares that sender, so a request made through `windows[1]` counts as
  // coming from "app:2".
  const askFrom =
    ({ webContents: sender }: BrowserWindow) =>
    <Name extends Request>(name: Name, ...args: unknown[]) =>
      panel.channels[`ombrelay:browser:${name}`]({ sender } as RequestEvent, ...args) as ReturnType<
        BrowserChannels[`ombrelay:browser:${Name}`]
      >;
  const ask = askFrom(windows[0]);

  return {
    ...{ panel, folder, savedTabsFile, windows, parking, views, opened, partition, ipcMain },
    mayQuit: unsavedText.mayQuit,
    ask,
    askFrom,
    membersTab: (chatId?: string, url = "https://tea.example/") =>
      ask("createTab", url, chatId).tabId,
    /** Opens the first tab of a chat's agent. */
    async agentsTab(chatId: string) {
      // The same id for chat and agent makes this the main agent, whose turn ends with
      // `turnEnded(chatId)`.
      const chat = { id: chatId, agent: chatId, directory: folder };
      const { tab_id } = await panel.openForAgent("https://tea.example/", chat);
      // The last view is this tab's only if the open has just made one. The chat must therefore
      // have no tab that it could reuse, and no other open may run at the same time.
      return { tabId: tab_id!, view: views.at(-1)!, contents: views.at(-1)!.webContents };
    },
  };
}
