// The steps of a call that attaches a file to a mail draft. The model only names the file: the
// server fills in its facts, and after the member's yes sends the bytes itself.

import { createRecent } from "@ombrelay/foundation/values/recent";
import {
  approvalQuestionOf,
  type RelayResult,
  refusal,
} from "../../../agent/connectors/capability-calls.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { engineChatOf } from "../../../core/engine-client/chats-of-projects.ts";
import { placesEnv } from "../../../engine/hosting/places-env.ts";
import { type CapabilityCall, callKeyOf, type RailConnection } from "../relay/capability-call.ts";
import { readApprovedFile } from "./approved-file.ts";
import { attachFacts } from "./draft-facts.ts";
import { type AttachingChat, AttachRefusal, type FileIdentity, prepareAttach } from "./prepare.ts";
import { uploadAttached } from "./upload.ts";

const ASKED_KEPT = 500;

export function createAttachCalls(config: ServerConfig) {
  /** By tool call: the file that its approval is about. */
  const held = createRecent<FileIdentity>(ASKED_KEPT);

  /** The member's yes covers the file as it was when the question was asked. */
  function identityToHold(call: CapabilityCall, seen: FileIdentity, { asking = false } = {}) {
    const key = callKeyOf(call);
    if (key === undefined) return seen;
    return held.set(key, asking ? seen : (held.get(key) ?? seen));
  }

  async function chatOf({
    sessionID,
    messageID,
  }: CapabilityCall): Promise<AttachingChat | undefined> {
    if (sessionID === undefined || messageID === undefined) return undefined;
    const place = await engineChatOf(config, sessionID, messageID);
    if (!place?.directory) return undefined;
    const { topChat, directory, rules } = place;
    return { sessionID: topChat, directory, rules, env: placesEnv(config) };
  }

  async function attach(call: CapabilityCall, connect: () => Promise<RailConnection>) {
    const { inputs, identity: seen } = await prepareAttach(call.body, await chatOf(call));
    if (call.preview) return { content: [], filledBody: inputs };

    const identity = identityToHold(call, seen);
    const rail = await connect();
    const result = await rail.run(inputs);
    if (!result.isError) {
      const readFile = async () => readApprovedFile(inputs, identity, await chatOf(call));
      return uploadAttached({ result, name: inputs.name, readFile, settings: config });
    }
    if (!approvalQuestionOf(result)) return { ...result, filledBody: inputs };
    identityToHold(call, seen, { asking: true });
    const facts = attachFacts(inputs, await rail.readDraft(inputs.messageId));
    return { ...result, filledBody: inputs, attachFacts: facts };
  }

  return (call: CapabilityCall, connect: () => Promise<RailConnection>): Promise<RelayResult> =>
    attach(call, connect).catch((error: unknown) => {
      if (error instanceof AttachRefusal) return refusal(error.message);
      throw error;
    });
}
