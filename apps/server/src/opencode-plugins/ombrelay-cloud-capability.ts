// The agent's tool for the organisation's capabilities. It goes through the local server, which
// has the rail's token, and asks the member when the rail wants an approval.
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  type CapabilityQuestion,
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import * as z from "zod";
import {
  ATTACH_TOOL,
  approvalQuestionOf,
  CLOUD_CAPABILITY_ROUTE,
  capabilityToolIs,
  type RelayResult,
  readableText,
} from "../agent/connectors/capability-calls.ts";
import type { EnginePlugin, ToolContext } from "./engine-hooks.ts";
import { callLocalServer } from "./loopback-call.ts";

const ARGS = z.object({
  name: z.string().describe("The capability's exact name, from a search or the list of skills."),
  body: z.record(z.string(), z.unknown()).optional().describe("The capability's inputs."),
});

/**
 * The desktop's network stack sends a request again by itself when a connection that it reused breaks,
 * and the rail takes the second for a call without an approval.
 */
const ASKED_AGAIN =
  "The member's approval doesn't cover this call: it may have lapsed, or the inputs have changed since. If the connection broke in the middle, the call may also have been carried out already, so check that before you call it again.";

const MAY_HAVE_RUN =
  "It may still have been carried out, so check before you repeat a change or send anything again.";
const NO_RESULT = `The call to the organisation's connections ended without a result: the network may be down, or the call took too long. ${MAY_HAVE_RUN}`;

/** What to do about a rail that refused the call with this status. */
function adviceFor(status: unknown): string {
  if (status === 401) {
    return " The access to them has lapsed. Try once more in a moment; if that fails too, ask the member to sign in again under Settings, Cloud account.";
  }
  if (status === 403) return " Tell the member that their organisation doesn't allow this.";
  const tryAgain =
    "Try once more in a moment; if that fails too, tell the member that they are unavailable for now.";
  if (status === 429) return ` ${tryAgain}`;
  // A gateway answers like this also when it lost the connection to a service that goes on working.
  if (Number(status) >= 500) return ` ${MAY_HAVE_RUN} Otherwise: ${tryAgain}`;
  return " Tell the member, who can see why under Extensions, Connectors, and repair them there.";
}

export const cloudCapability: EnginePlugin = async () => ({
  tools: {
    [EXECUTE_CAPABILITY_PERMISSION]: {
      description:
        "Runs one of the organisation's capabilities: a tool of a connection, or a remote skill. The member is asked before anything is changed or sent, so don't ask yourself. To attach a file to a mail draft, give only messageId and the file's path.",
      args: ARGS,
      execute: (args, context) => execute(ARGS.parse(args), context),
    },
  },
});

async function execute({ name, body }: z.infer<typeof ARGS>, context: ToolContext) {
  const { sessionID, messageID, callID, abort: signal } = context;
  // The same ids and inputs at every post: by them the rail and the server find the member's yes.
  async function post(more?: { preview: true }): Promise<RelayResult> {
    const call = { name, body, sessionID, messageID, callID, ...more };
    const result = await relay(call, signal);
    if (result.filledBody) context.metadata({ filledBody: result.filledBody });
    if (result._meta) context.metadata({ railMeta: result._meta });
    return result;
  }

  // Lets the chat show the file's size while the call is pending.
  const preview = capabilityToolIs(name, ATTACH_TOOL) ? await post({ preview: true }) : undefined;
  if (preview?.isError) return outputOf(preview);

  const first = await post();
  const question = approvalQuestionOf(first);
  if (!question) return outputOf(first);

  const { connection, isLocked } = question;
  const { filledBody = body ?? {}, attachFacts, sendFacts } = first;
  const metadata: CapabilityQuestion = {
    capability: name,
    body: filledBody,
    connection,
    attachFacts,
    sendFacts,
  };
  await context.ask({
    permission: isLocked ? EXECUTE_LOCKED_CAPABILITY_PERMISSION : EXECUTE_CAPABILITY_PERMISSION,
    patterns: [connection ? `${name}#connection:${connection}` : name],
    always: [],
    metadata,
  });
  const second = await post();
  if (approvalQuestionOf(second)) throw new Error(ASKED_AGAIN);
  return outputOf(second);
}

async function relay(call: object, signal: AbortSignal): Promise<RelayResult> {
  try {
    return (await callLocalServer(CLOUD_CAPABILITY_ROUTE, { body: call, signal })) as RelayResult;
  } catch (cause) {
    const code = errorCodeOf(cause);
    if (code === "rail_refused") {
      const { status } = fieldsOf((cause as { details?: unknown }).details);
      throw new Error(`${messageOf(cause)}${adviceFor(status)}`, { cause });
    }
    if (code === "rail_unreadable") {
      throw new Error(`${messageOf(cause)} ${MAY_HAVE_RUN}`, { cause });
    }
    // The relay reports a broken connection or a time-out only as an unexpected error.
    throw code === "internal_error" ? new Error(NO_RESULT, { cause }) : cause;
  }
}

/** Throws the text of an error result. */
function outputOf(result: RelayResult): string {
  const text = readableText(result);
  if (result.isError) throw new Error(text || "The capability failed without saying why.");
  return text;
}
