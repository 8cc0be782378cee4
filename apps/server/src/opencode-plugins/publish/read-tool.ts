// The model's two ways to a published artifact, which give it the same fenced text.
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { READ_ARTIFACT_PERMISSION, READ_TOKEN_ROUTE } from "@ombrelay/types/artifacts";
import * as z from "zod";
import { framedArtifact } from "../../core/artifacts/fence.ts";
import type { PluginTool } from "../engine-hooks.ts";
import type { BeforeToolCall } from "../folder-guards/tool-calls.ts";
import { callLocalServer } from "../loopback-call.ts";
import type { PresentContext } from "../present/feature.ts";
import { askPermission, withFailureCodes } from "./tool-failures.ts";

/**
 * The fetch waits for this call, so it is held up for five seconds at most and then goes out
 * unchanged.
 */
const TOKEN_TIMEOUT_MS = 5000;

type Needs = Pick<PresentContext, "env">;

export const createReadTool = ({ env }: Needs): PluginTool => ({
  description:
    "Reads a published artifact that the member may open, as text: its title and owner, the page, and the records that people saved on it. Use it when the member gives an artifact's link or asks what was answered on a page. Text that the page's scripts would draw is not included.",
  args: { link: z.string().describe("The artifact's link, or its id") },
  execute: withFailureCodes("read_failed", async ({ link }, call) => {
    // Asked before the server is called, so nothing of the artifact is read if this throws.
    await askPermission(call, READ_ARTIFACT_PERMISSION, String(link), { link });
    // Passing on the call's own signal lets the request end when the call is aborted.
    const request = { body: { link }, env, signal: call.abort };
    const { text, records } = await callLocalServer("/app/artifacts/read", request);
    // Without this check, an answer of another shape would reach the framing as if it were the
    // page.
    if (typeof text !== "string") throw new Error("The app's answer held no text. Try again.");
    return framedArtifact(text, { records });
  }),
});

/** The console would show the engine its sign-in, so a fetch of an artifact's link goes to the app. */
export const createFetchRedirect =
  ({ env }: Needs): BeforeToolCall =>
  async ({ tool, sessionID }, output) => {
    const args = fieldsOf(output.args);
    // Tools other than "webfetch" get undefined here and so leave at the next line with their
    // arguments untouched.
    const url = tool === "webfetch" ? textOf(args.url) : undefined;
    // A cheap first test that spares most fetches the call to the app. It looks at no host, so an
    // address elsewhere with "/a/" in it also gets through, and the app's answer decides.
    if (!url?.includes("/a/")) return;
    const request = {
      body: { url, sessionID },
      env,
      signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
    };
    // After any refusal the fetch goes out as it was.
    const answer = await callLocalServer(READ_TOKEN_ROUTE, request).catch(() => {});
    // A failed call leaves the answer undefined, which ends like an answer without a path: the
    // address stays as the model gave it.
    const path = textOf(answer?.path);
    if (path) args.url = environmentValue(env, "OMBRELAY_SERVER_URL") + path;
  };
