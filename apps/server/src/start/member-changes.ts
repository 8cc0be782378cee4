// What ends and what is read anew when the member signs out, or when another member or organisation
// takes over. What was theirs must not go on for the next one.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { readBrivaneOrganization } from "../agent/models/facts-cache.ts";
import type { ReloadEventStore } from "../core/changes/reload-events.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { stopRunningSessions } from "../core/engine-client/chats-of-projects.ts";
import { endSignInsOfOthers } from "../engine/connectors/mcp-sign-out.ts";
import type { PermissionAnswers } from "../engine/proxy/permission-answers.ts";
import type { WaitingMessages } from "../engine/proxy/waiting-messages.ts";
import { memberApprovals } from "../features/artifacts/approvals.ts";
import { forgetRailToken } from "../features/rail/desired/stored.ts";
import type { ScheduledTasks } from "../features/scheduled-tasks/service.ts";
import type { UsageInsights } from "../features/usage/counter.ts";

type Needs = {
  config: ServerConfig;
  reloadEvents: ReloadEventStore;
  waitingMessages: Pick<WaitingMessages, "stop">;
  permissions: Pick<PermissionAnswers, "forget">;
  scheduledTasks: Pick<ScheduledTasks, "memberChanged">;
  usage: Pick<UsageInsights, "accountLeft"> | undefined;
  checkTelemetryLevel(): void;
  readOrganisationRules(): Promise<void>;
};

export type MemberChanges = {
  /** Call it with whoever has signed in, and once after each start. */
  memberSignedIn(memberId: string): Promise<void>;
  /**
   * Call it when the member's sign-in has ended, or another member's has replaced it. `hasLapsed`
   * says that the sign-in ended by itself.
   */
  memberLeft(leaving?: { hasLapsed: boolean }): Promise<void>;
  /** Call it when the member may have chosen another organisation. */
  organisationChanged(): Promise<void>;
};

/** For a cloud that doesn't answer. What was stored last then holds. */
const LONGEST_WAIT_FOR_RULES_MS = 10_000;

export async function createMemberChanges({
  config,
  reloadEvents,
  waitingMessages,
  permissions,
  scheduledTasks,
  usage,
  checkTelemetryLevel,
  readOrganisationRules,
}: Needs): Promise<MemberChanges & { rulesRead(): Promise<void> | undefined }> {
  const readOrganisation = () => readBrivaneOrganization(config).catch(() => null);
  let organisation = await readOrganisation();
  let rulesRead: Promise<void> | undefined;

  async function endWhatIsAtWork(hasSignInLapsed?: boolean) {
    waitingMessages.stop(() => true);
    // A chat that begins from now on is already meant for the next organisation. Those of before stop
    // after the scheduled runs among them have ended, which would end as failed.
    await stopRunningSessions(config, endWhatWasAllowed(hasSignInLapsed));
  }

  /** What was allowed as one member, or for one organisation, isn't the next one's answer. */
  async function endWhatWasAllowed(hasSignInLapsed = false) {
    permissions.forget(() => true);
    memberApprovals.clearApprovals();
    await scheduledTasks.memberChanged(hasSignInLapsed);
  }

  async function allOf(...endings: Promise<unknown>[]) {
    for (const ending of await Promise.allSettled(endings)) {
      if (ending.status === "fulfilled") continue;
      const reason = messageOf(ending.reason);
      console.warn("[server] could not end all that the member had at work:", reason);
    }
  }

  return {
    memberSignedIn: (memberId) =>
      endSignInsOfOthers({ config, reloadEvents }, memberId).catch((error) =>
        console.warn("[connectors] could not end a former member's sign-ins:", messageOf(error)),
      ),

    memberLeft(leaving) {
      usage?.accountLeft();
      return allOf(forgetRailToken(config), endWhatIsAtWork(leaving?.hasLapsed));
    },

    async organisationChanged() {
      checkTelemetryLevel();
      const former = organisation;
      organisation = await readOrganisation();
      // Until the window asks for them, the agent would do what only the former one allowed.
      if (organisation !== former) {
        rulesRead = firstOf(readOrganisationRules(), { ms: LONGEST_WAIT_FOR_RULES_MS }).catch(
          (error) =>
            console.warn("[server] the organisation's rules are unknown:", messageOf(error)),
        );
      }
      // The window also calls this when it has written the same organisation again.
      const isOther = former !== null && former !== organisation;
      if (isOther) usage?.accountLeft();
      await allOf(isOther ? endWhatIsAtWork() : endWhatWasAllowed());
    },

    /** Resolves when the rules of the organisation chosen last are known; undefined until one is chosen. */
    rulesRead: () => rulesRead,
  };
}
