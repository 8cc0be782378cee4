// What most tests do in the app's window.
import { mkdir } from "node:fs/promises";
import { BRIDGE_GLOBAL, type DesktopBridge } from "@ombrelay/types/desktop/bridge";
import type { Page } from "playwright-core";
import { createCaller } from "../drill/caller.ts";

export function createMember(pageOf: () => Page) {
  /** Calls a member of the bridge object, such as "shell.openExternal". */
  const callBridge = <Result = unknown>(member: string, ...args: unknown[]): Promise<Result> =>
    pageOf().evaluate(
      ({ path, args }) =>
        path.reduce(Reflect.get, globalThis as object as () => Result)(...(args as [])),
      { path: [BRIDGE_GLOBAL, ...member.split(".")], args },
    );

  const invoke = ((...args: unknown[]) =>
    callBridge("invokeDesktop", ...args)) as DesktopBridge["invokeDesktop"];

  /** The local server's address and tokens, once it runs: the window is there sooner. */
  async function serverInfo() {
    await invoke("runtimeBootstrap");
    return invoke("ombrelayServerInfo");
  }

  /** Asks a route of the local server, such as "GET /status", with the window's credentials. */
  async function server<Answer = unknown>(route: string, body?: unknown): Promise<Answer> {
    const { baseUrl, clientToken, hostToken } = await serverInfo();
    const headers = {
      authorization: `Bearer ${clientToken}`,
      "x-ombrelay-host-token": hostToken ?? "",
      "x-brivane-member": await callBridge<string>("publishedArtifacts.memberKey"),
    };
    return createCaller(() => baseUrl ?? "", headers)(route, body);
  }

  /** Makes the folder, if it isn't there, and adds it as the window does. Returns the project's id. */
  async function addProject(folderPath: string): Promise<string> {
    await mkdir(folderPath, { recursive: true });
    const { activeId } = await server<{ activeId: string }>("POST /workspaces/local", {
      folderPath,
    });
    await invoke("workspaceCreate", { folderPath });
    return activeId;
  }

  const conversation = () => pageOf().getByRole("log", { name: "Conversation" });

  /** Types a message into the chat on screen and sends it. */
  async function say(text: string) {
    const own = conversation().getByRole("article", { name: "You" });
    const field = pageOf().getByRole("textbox", { name: "Message" });
    await field.fill(text);
    const earlier = await own.count();
    await field.press("Enter");
    await own.nth(earlier).waitFor().catch(withWhatIsShown);
  }

  async function withWhatIsShown(cause: Error): Promise<never> {
    const shown = await pageOf().locator("body").textContent();
    throw new Error(`${cause.message}\nThe window shows: ${shown?.slice(-1500)}`, { cause });
  }

  /** Waits until the agent has finished the last message, and returns the text of its last reply. */
  async function answer() {
    const last = conversation()
      .and(pageOf().locator("[data-state=idle]"))
      .locator("> article:last-of-type");
    return last
      .and(pageOf().getByRole("article", { name: "Agent" }))
      .innerText()
      .catch(withWhatIsShown);
  }

  const button = (name: string) => pageOf().getByRole("button", { name, exact: true });

  return {
    callBridge,
    /** Runs a desktop command. */
    invoke,
    serverInfo,
    conversation,
    say,
    answer,
    /** Sends a message and returns the agent's reply. */
    ask: (text: string) => say(text).then(answer),
    button,

    async openSettings(section: string) {
      await button("Settings").click();
      await button(section).click();
    },

    /** Opens a new chat in the project on screen. */
    async newChat() {
      await pageOf().getByRole("button", { name: "New chat", exact: true }).first().click();
      await pageOf().waitForURL(/\/session\?new=1$/);
      // The address changes first. Text typed now would still go to the screen before.
      await pageOf()
        .getByRole("heading", { name: /New chat$/, level: 1 })
        .waitFor();
    },

    server,
    addProject,
  };
}
