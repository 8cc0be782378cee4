// Runs a page's bridge script (`webPreferences.preload`) in an isolated world, and carries its
// messages. Only that world has the binding, so the page's own scripts can't send any.
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import { inPageSource } from "../contents/in-page.ts";
import type { ContentsFeature, Page } from "../contents/page.ts";
import { createCodec } from "./codec.ts";
import type { Ipc } from "./ipc-main.ts";
import type { BridgeSetup, FromPage, Outcome, ToPage } from "./messages.ts";

const WORLD = "bridge script";
const BINDING = "postToMainProcess";
const PIECE_LENGTH = 512 * 1024;

/** The bridge script's world in one document. */
type World = { id: number; uniqueContextId: string; pieces: string[] };

export function createBridge(ipc: Ipc): ContentsFeature {
  const codec = createCodec({
    from: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64"),
    to: (text) => new Uint8Array(Buffer.from(text, "base64")),
  });

  return (page) => {
    const { preload } = page.preferences;
    let world: World | undefined;
    /** Delivers the reply for which the page is about to pause. */
    let replyDuringPause: (() => Promise<unknown>) | undefined;
    /** Pending while the page opens a window. Chromium pauses it then, and dispatches no events. */
    let opensWindow: Promise<unknown> | undefined;

    const deliver = (to: World | undefined, text: string) =>
      opensWindow ? opensWindow.then(() => deliverNow(to, text)) : deliverNow(to, text);

    function deliverNow(to: World | undefined, text: string) {
      if (!to || to !== world) return;
      const sent = [];
      for (let start = 0; start < text.length; start += PIECE_LENGTH) {
        const end = start + PIECE_LENGTH;
        const piece = JSON.stringify(text.slice(start, end));
        // Not `callFunctionOn`, which compiles a script for the function and one for each argument.
        sent.push(
          page.target!.session.send("Runtime.evaluate", {
            expression: `receiveFromMainProcess(${piece}, ${end >= text.length})`,
            uniqueContextId: to.uniqueContextId,
          }),
        );
      }
      return Promise.all(sent).catch(ignoreGone);
    }

    async function reply(to: World, id: number, coming: Promise<Outcome>, hand = deliver) {
      const encode = (outcome: Outcome) => codec.encode({ kind: "reply", id, ...outcome });
      const text = await coming.then(encode).catch((error) => encode({ error: error.message }));
      await hand(to, text);
    }

    function receive(from: World, message: FromPage) {
      const sender = { page, frame: page.contents.mainFrame };
      if (message.kind === "send") ipc.send(sender, message.channel, message.args);
      else if (message.kind === "invoke") {
        void reply(from, message.id, ipc.invoke(sender, message.channel, message.args));
      } else if (message.kind === "send-sync") {
        const outcome = ipc.sendSync(sender, message.channel, message.args);
        replyDuringPause = () => reply(from, message.id, outcome, deliverNow);
      } else if (message.kind === "path-of-file") {
        replyDuringPause = () => reply(from, message.id, pathOfFile(page, from), deliverNow);
      } else reportFailure(page, new Error(message.message));
    }

    if (preload) install(page, preload);
    page.events.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name !== WORLD || context.auxData?.frameId !== page.target?.id) return;
      world = { id: context.id, uniqueContextId: context.uniqueId, pieces: [] };
    });
    page.events.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== BINDING || executionContextId !== world?.id || page.isDestroyed) return;
      // The first character says whether more pieces follow.
      world.pieces.push(payload.slice(1));
      if (payload[0] === ".")
        receive(world, codec.decode(world.pieces.splice(0).join("")) as FromPage);
    });
    // Ahead of the app's own handler, which may send a message at once.
    page.frames.prependListener("Page.windowOpen", () => {
      if (!world) return;
      const nextTask = { expression: "scheduler.postTask(() => {})", awaitPromise: true };
      const resumed = page.target!.session.send("Runtime.evaluate", nextTask).catch(() => {});
      opensWindow = resumed;
      void resumed.then(() => opensWindow === resumed && (opensWindow = undefined));
    });
    // Any other pause is a `debugger` statement of the page, which must not stop it.
    page.events.on("Debugger.paused", async () => {
      const answer = replyDuringPause;
      replyDuringPause = undefined;
      page.isBlocked = true;
      await answer?.();
      page.isBlocked = false;
      await page.target!.session.send("Debugger.resume", {}).catch(ignoreGone);
    });

    return {
      send(channel, ...args) {
        void deliver(world, codec.encode({ kind: "push", channel, args } satisfies ToPage));
      },
    };
  };
}

function install(page: Page, preload: string) {
  let script: string;
  try {
    script = readFileSync(preload, "utf8");
  } catch (error) {
    setImmediate(reportFailure, page, error as Error);
    return;
  }
  const { platform, arch, versions, env } = process;
  const argv = [process.execPath, ...(page.preferences.additionalArguments ?? [])];
  const setup: BridgeSetup = {
    secret: randomUUID(),
    pieceLength: PIECE_LENGTH,
    process: { platform, arch, versions, env, argv },
  };
  const peer = inPageSource("peer", "createPeer");
  const tools = `{ post: ${BINDING}, createPeer: ${peer}, createCodec: ${createCodec} }`;
  // A page that another has opened keeps its first document; our own blank page is never shown.
  const runs = `window === top${page.isOpened ? "" : ' && location.href !== "about:blank"'}`;
  const inPageWorld = `if (${runs}) (${peer})(${JSON.stringify(setup.secret)}, "page")`;
  const inBridgeWorld = `if (${runs}) (${inPageSource("bridge-world", "runBridgeScript")})(
    ${JSON.stringify(setup)}, ${tools}, function (require, module, exports, process, global) {
${script}
})\n//# sourceURL=${pathToFileURL(preload)}`;

  page.onSetUp(({ send }, isMain) =>
    isMain
      ? [
          // Synchronous calls pause the page in the debugger, so only scripts with one pay for it.
          ...(/sendSync|getPathForFile/.test(script) ? [send("Debugger.enable", {})] : []),
          send("Runtime.addBinding", { name: BINDING, executionContextName: WORLD }),
          send("Page.addScriptToEvaluateOnNewDocument", { source: inPageWorld }),
          send("Page.addScriptToEvaluateOnNewDocument", {
            source: inBridgeWorld,
            worldName: WORLD,
          }),
        ]
      : [],
  );
}

async function pathOfFile({ target }: Page, { uniqueContextId }: World): Promise<Outcome> {
  const { send } = target!.session;
  const { result } = await send("Runtime.evaluate", { expression: "askedFile", uniqueContextId });
  const file = await send("DOM.getFileInfo", { objectId: result.objectId! }).catch(ignoreGone);
  return { value: file?.path ?? "" };
}

function reportFailure(page: Page, error: Error) {
  console.error(`Unable to load the bridge script ${page.preferences.preload}: ${error.message}`);
  raise(page.contents, "preload-error", {}, page.preferences.preload, error);
}
