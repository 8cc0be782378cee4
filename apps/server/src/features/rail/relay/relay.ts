// Sends the agent's capability calls to the rail. The engine plugin that makes them has no token.
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { createRecent } from "@ombrelay/foundation/values/recent";
import { nonBlank, textFieldsOf } from "@ombrelay/foundation/values/texts";
import {
  ATTACH_TOOL,
  approvalQuestionOf,
  capabilityToolIs,
  catalogueIdOf,
  type RelayResult,
  refusal,
  SEND_DRAFT_TOOL,
} from "../../../agent/connectors/capability-calls.ts";
import {
  type RailAddress,
  railUnavailable,
  readOmbrelayConnectRail,
  withoutToken,
} from "../../../agent/connectors/rail-address.ts";
import { readBrivaneOrganization } from "../../../agent/models/facts-cache.ts";
import { shareAsBuilt, shareGivingWay } from "../../../agent/skills/built-shares.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { ApiError } from "../../../core/http/errors.ts";
import type { UnattendedToken } from "../../scheduled-tasks/run-tokens.ts";
import type { MessageSpans } from "../../telemetry/message-spans.ts";
import { createAttachCalls } from "../attachments/attach-call.ts";
import { readDraft, sendFacts } from "../attachments/draft-facts.ts";
import { callRail } from "./call-rail.ts";
import { type CapabilityCall, callKeyOf, type RailConnection } from "./capability-call.ts";

const REMEMBERED_CALLS = 1000;
const OTHER_ORGANISATION =
  "Nothing was done: the member has chosen another organisation since this call began. Tell them, and ask whether to do it in the organisation that is chosen now.";

export type RelayNeeds = {
  config: ServerConfig;
  unattendedToken: UnattendedToken;
  /** Called for each capability that ran without an error. */
  capabilityRan: MessageSpans["capabilityRan"] | undefined;
};

export function createRelay({ config, unattendedToken, capabilityRan }: RelayNeeds) {
  const roots = serverRoots({ configPath: config.configPath });
  const attach = createAttachCalls(config);
  /** By tool call: the organisation in which it began. */
  const beganIn = createRecent<string>(REMEMBERED_CALLS);

  /** A call is posted again after the member's yes, which was for the organisation shown then. */
  async function isInSameOrganisation(call: CapabilityCall): Promise<boolean> {
    const key = callKeyOf(call);
    if (key === undefined) return true;
    const organisation = (await readBrivaneOrganization(config)) ?? "";
    return (beganIn.get(key) ?? beganIn.set(key, organisation)) === organisation;
  }

  /** Why the agent must load a colleague's skill locally instead; undefined for any other call. */
  function shareRefusal(capability: string): string | undefined {
    const own = shareGivingWay(roots, capability);
    if (own !== null) {
      return `This colleague's skill is not used: the member has a skill of their own named ${own}, which is the one to use. Load that one with the skill tool instead.`;
    }
    const built = shareAsBuilt(roots, capability);
    if (!built?.copied) return undefined;
    return `This colleague's skill is installed on this computer as ${built.share.name}. Load it with the skill tool by that name instead.`;
  }

  async function connect(call: CapabilityCall): Promise<RailConnection> {
    const { name, body } = call;
    const stored = await readOmbrelayConnectRail(config);
    const ids = textFieldsOf(call, "sessionID", "messageID", "callID");
    const runToken = ids && (await unattendedToken({ ...ids, name, body }));
    if (!stored) throw railUnavailable();
    let rail = runToken ? withToken(stored, runToken) : stored;

    /** The cloud ends a run's token early when the member's sign-in is renewed. */
    const renewRefused = async (error: unknown) => {
      const isRefused = error instanceof ApiError && fieldsOf(error.details)["status"] === 401;
      const token =
        isRefused && runToken && (await unattendedToken({ ...ids, name, body }, runToken));
      if (!token || token === runToken) throw error;
      rail = withToken(stored, token);
    };

    return {
      async run(inputs) {
        const result = await callRail(rail, name, inputs).catch(async (error: unknown) => {
          await renewRefused(error);
          return callRail(rail, name, inputs);
        });
        if (!result.isError && call.callID !== undefined) {
          capabilityRan?.(call.callID, name, catalogueIdOf(result._meta));
        }
        return result;
      },
      readDraft: (messageId) => readDraft(rail, name, messageId),
    };
  }

  /** Returns the rail's result, which may be an error or a question for the member. */
  return async function relay(call: CapabilityCall): Promise<RelayResult> {
    const { name, body } = call;
    const refused = shareRefusal(name);
    if (refused) return refusal(refused);
    if (!(await isInSameOrganisation(call))) return refusal(OTHER_ORGANISATION);
    if (capabilityToolIs(name, ATTACH_TOOL)) return attach(call, () => connect(call));

    const rail = await connect(call);
    const result = await rail.run(body);
    const draftId = capabilityToolIs(name, SEND_DRAFT_TOOL) && nonBlank(body.messageId);
    if (!draftId || !approvalQuestionOf(result)) return result;
    return { ...result, sendFacts: sendFacts(await rail.readDraft(draftId)) };
  };
}

/** The address with a scheduled run's token in place of the agent's. */
function withToken(rail: RailAddress, token: string): RailAddress {
  const { headers } = withoutToken(rail);
  return { ...rail, headers: { ...headers, authorization: `Bearer ${token}` } };
}
