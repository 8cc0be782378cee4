// Forwards the calls of the engine's browser tools to the desktop, which does the work.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { asTextList, textOf } from "@ombrelay/foundation/values/texts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { getBrowserPort } from "../core/desktop-slots/browser-port.ts";
import { engineChatOf, isArchivedChat } from "../core/engine-client/chats-of-projects.ts";
import { hasServerToken } from "../core/http/authentication.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import type { RouteContext } from "../core/http/routing.ts";
import { placesEnv } from "../engine/hosting/places-env.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * Taken from `readCall`, so the type follows whatever that function returns.
 */
type Call = Awaited<ReturnType<typeof readCall>>;

export const createBrowserRoutes = (): RouteHandlers => ({
  "POST /app/browser/:verb": async (context) => {
    // Outside the `try`, so a refused token or a missing port keeps its own status instead of
    // becoming a 502.
    const port = requireBrowserPort(context);
    const call = await readCall(context);
    const { verb = "" } = context.params;
    const { id: agent, topmost, directory } = call.chat;
    // A missing `topmost` arrives as an empty string, hence `||`: the chat then stands for itself.
    // For a chat "ses" under "top", `id` is "top" and `agent` is "ses".
    const chat = { id: topmost || agent, agent, directory };
    try {
      const args = verb === "fill" ? await checkedArgs(context.config, call) : call.args;
      // Awaited inside the `try`, so that a rejection from the desktop is caught below. The
      // request's signal lets the port notice a caller that has gone.
      return jsonResponse(await port.call(verb, args, chat, context.request.signal));
    } catch (cause) {
      throw new ApiError(502, "browser_failed", messageOf(cause), undefined, { cause });
    }
  },

  "POST /app/browser-turn-ended": async (context) => {
    const port = requireBrowserPort(context);
    const { id } = (await readCall(context)).chat;
    // Reported before the engine is asked about the chat, so a failing lookup can't hold this
    // back.
    port.turnEnded(id);
    // The window closes a chat's tabs when it archives the chat, whose agent may have gone on.
    if (await isArchivedChat(context.config, id)) port.workEnded(id);
    return jsonResponse({ ok: true });
  },
});

/** Only the server's own token passes, whatever the scope of another: the tabs hold sign-ins. */
function requireBrowserPort(context: RouteContext) {
  // Checked before the port, so another token gets the same 403 whether or not there is a browser.
  if (!hasServerToken(context)) {
    throw new ApiError(403, "forbidden", "The built-in browser answers the app's own engine only.");
  }
  const port = getBrowserPort();
  if (port) return port;
  const message = "The built-in browser is only available in the Brivane Plenvo app.";
  throw new ApiError(503, "browser_unavailable", message);
}

/**
 * Missing or wrongly typed fields become empty values here and raise no error, so callers test for
 * an empty string, not for `undefined`.
 */
async function readCall({ request }: RouteContext) {
  const { args, chat } = await readJsonObjectBody(request);
  const text = (name: string) => textOf(fieldsOf(chat)[name]) ?? "";
  return {
    args: fieldsOf(args),
    chat: {
      id: text("id"),
      topmost: text("topmost"),
      message: text("message"),
      directory: text("directory"),
    },
  };
}

/** The plugin has checked the files, but the agent's shell can post here too. */
async function checkedArgs(config: ServerConfig, { args, chat }: Call) {
  // Tests for the key and not its value, so `files: null` is refused below instead of slipping
  // through.
  if (!("files" in args)) return args;
  const files = asTextList(args["files"]);
  if (!files) throw new Error("web_fill takes files as a list of paths, so nothing was attached.");
  // The folder and the rules are looked up by chat and message; the `directory` in the body is not
  // used for this, as the caller could write anything there.
  const { directory, rules } = (await engineChatOf(config, chat.id, chat.message)) ?? {};
  if (!directory) {
    throw new Error("Brivane Plenvo could not find this chat's folder, so nothing was attached.");
  }
  const { attachableFiles } = await import("../opencode-plugins/browser/attachable-files.ts");
  const env = placesEnv(config);
  // The list from `attachableFiles` must come after the spread, or the caller's own list would
  // win.
  return { ...args, files: await attachableFiles({ files, directory, rules, env }) };
}
