// Keeps the agent's token for the organisation's rail fresh.
import {
  buildCloudMcpReconcilePayload,
  cloudMcpRemintLeadMs,
} from "@ombrelay/types/cloud-mcp-reconcile";
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createStore } from "../app/store.ts";
import type { Chats } from "../chats/chats.ts";
import { inTurns } from "../chats/in-turns.ts";
import type { Projects } from "../chats/projects.ts";
import { unwrap } from "../clients/failure.ts";
import type { Server } from "../clients/server.ts";
import type { createAccount } from "./account.ts";

const RETRY_MS = 30_000;
const AT_ONCE = { owner: "", at: 0, graceMs: 0 };

/** What the page reads of the server's health report. */
export type RailHealth = {
  phase: string;
  usable: boolean;
  desired: { present: boolean };
  firstFailure: { code: string; message: string; recommendedAction: string } | null;
  checkedAt: string;
};

type Needs = {
  bridge: DesktopBridge;
  server: Server;
  projects: Projects;
  chats: Chats;
  account: ReturnType<typeof createAccount>;
  engineReloads: { request(): Promise<void> };
};

export function createRail(needs: Needs) {
  const { bridge, server, projects, chats, account, engineReloads } = needs;
  /** Counts the renewals, so that a screen can read the health again after each. */
  const renewals = createStore(0);
  /**
   * When the token for this member and organisation must be replaced. The engine is without the
   * rail's search while it reconnects, so a running chat puts that off by up to `graceMs`.
   */
  let due = AT_ONCE;
  // A sign-out ends the token, also for a member who then signs in again.
  account.signIn.subscribe(() => {
    if (!account.signIn.get()?.user) due = AT_ONCE;
  });
  let needsReload = false;
  let running: Promise<unknown> = Promise.resolve();

  const readHealth = (projectId: string, { probe = false } = {}) =>
    server.askIn<RailHealth>(projectId, `GET /mcp/brivane-cloud/health?probe=${probe}`);

  async function renew(trigger: string) {
    const id = account.organisationId.get();
    const reachable = projects.reachable();
    if (!id || !reachable[0]) return;
    due = { owner: ownerNow(), at: Date.now() + RETRY_MS, graceMs: 0 };
    const [before, token] = await Promise.all([
      readHealth(reachable[0].id),
      bridge.vantor.mintMcpToken().then(unwrap),
    ]);
    // The agent may run capabilities only by rules that the engine reads at a reload.
    needsReload ||= !before.desired.present;
    // The engine has a connection of its own to the rail for each folder.
    const reports: RailHealth[] = [];
    await inTurns(reachable, async ({ id: workspaceId }) => {
      const body = buildCloudMcpReconcilePayload({ workspaceId, token, org: { id }, trigger });
      if (!body) throw new Error("The organisation's cloud gave no address for its connections.");
      reports.push(await server.askIn(workspaceId, "POST /mcp/brivane-cloud/reconcile", body));
    });
    if (reports.every(({ usable }) => usable)) {
      const leadMs = cloudMcpRemintLeadMs(token.expiresIn);
      due = { ...due, at: Date.parse(token.expiresAt) - leadMs, graceMs: leadMs / 2 };
    }
    renewals.update((count) => count + 1);
    const reloaded = needsReload ? engineReloads.request() : undefined;
    needsReload = false;
    return { reloaded };
  }

  const ownerNow = () => `${account.signIn.get()?.user?.sub} ${account.organisationId.get()}`;
  const isDue = () =>
    due.owner !== ownerNow() || due.at + (chats.isAnyRunning() ? due.graceMs : 0) <= Date.now();

  /** One renewal at a time. The reload waits for running chats, so the next doesn't wait for it. */
  async function queue(trigger: string, isNeeded: () => boolean) {
    const renewal = running.then(() => (isNeeded() ? renew(trigger) : undefined));
    running = renewal.catch(() => {}); // whoever asked for it hears of its failure
    await (await renewal)?.reloaded;
  }

  return {
    renewals,
    readHealth,
    renewIfDue: () => queue("renewal", isDue),
    /** Mints a new token now, with which the engine connects afresh. */
    repair: () => queue("desktop-repair", () => true),
  };
}
