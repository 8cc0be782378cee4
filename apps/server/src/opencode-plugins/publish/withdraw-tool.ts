/*
 * Builds the tool that withdraws a published artifact through the local server. The first request
 * names the artifact by id or path. The member is asked only when the server answers that approval
 * is needed, and then the request goes out once more with the id. Errors leave through
 * withFailureCodes, which adds the code line.
 */
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import {
  type ArtifactApproval,
  WITHDRAW_PERMISSION,
  WITHDRAW_RECORDS_PATTERN_PREFIX,
} from "@ombrelay/types/artifacts";
import * as z from "zod";
import type { PluginTool, ToolContext } from "../engine-hooks.ts";
import { callLocalServer } from "../loopback-call.ts";
import type { PresentContext } from "../present/feature.ts";
import { chatPath } from "./chat-page.ts";
import { askPermission, toolFailure, withFailureCodes } from "./tool-failures.ts";

export function createWithdrawTool(context: PresentContext): PluginTool {
  // When both are given, the id wins and the path is ignored.
  async function namedBy(args: Record<string, unknown>, call: ToolContext) {
    const [id, path] = [nonBlank(args["id"]), nonBlank(args["path"])];
    if (id) return { id };
    if (path) return { path: (await chatPath(context, path, call)).path };
    throw toolFailure("invalid_path", "Give the id or the path of the page to withdraw.");
  }

  async function withdraw(args: Record<string, unknown>, call: ToolContext) {
    const send = (body: object) =>
      callLocalServer("/app/artifacts/withdraw", { body, env: context.env, signal: call.abort });
    const named = await namedBy(args, call);
    const { id } = await send(named).catch(async (error: unknown) => {
      if (errorCodeOf(error) !== "withdraw_needs_approval") throw error;
      // The id comes from the server's refusal, since the call may have named only a path.
      const { title, ...details } = fieldsOf(fieldsOf(error)["details"]);
      const id = String(details["id"]);
      const approval: ArtifactApproval = { permission: WITHDRAW_PERMISSION, id };
      const pattern = WITHDRAW_RECORDS_PATTERN_PREFIX + id;
      await askPermission(call, WITHDRAW_PERMISSION, pattern, {
        approval,
        path: named.path,
        title,
      });
      // This request carries the id that the member was asked about, even when the first one gave
      // a path. A second refusal isn't caught here, so the member can't be asked in a loop.
      return await send({ id });
    });
    call.metadata({ id });
    return `Withdrew the artifact ${id}. Its link no longer opens; the files on this computer are untouched.`;
  }

  return {
    description:
      "Withdraws a published artifact for good: its link stops working and the records saved in it are deleted. Give its id, or the path that it was published from.",
    args: {
      id: z.string().optional().describe("The artifact's id, which its link holds"),
      path: z.string().optional().describe("The file or folder that it was published from"),
    },
    execute: withFailureCodes("withdraw_failed", withdraw),
  };
}
