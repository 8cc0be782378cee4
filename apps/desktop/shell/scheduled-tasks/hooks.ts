// What the server's scheduler needs of the desktop: who is signed in, a rail connection that works
// although no window has renewed it all night, and word that the computer woke.
import { setTimeout as wait } from "node:timers/promises";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { textOf } from "@ombrelay/foundation/values/texts";
import {
  buildCloudMcpReconcilePayload,
  CLOUD_MCP_SERVER_NAME,
} from "@ombrelay/types/cloud-mcp-reconcile";
import type { McpTokenMint } from "@ombrelay/types/desktop/cloud";
import type {
  McpRenewal,
  RunAllowances,
  RunOfTask,
  TaskIdentity,
} from "@ombrelay/types/scheduled-tasks";
import type { ServerInfo } from "../cloud/bound-org.ts";
import { VantorClientError } from "../cloud/platform/vantor-errors.ts";
import { BrivaneSignInError } from "../sign-in/errors.ts";

const RENEWED: McpRenewal = { ok: true };
const SIGNED_OUT: McpRenewal = { ok: false, reason: "signed_out" };

/**
 * After a sleep the network takes a while to come back, such as until the member has signed in at a
 * hotel's page. The run must begin within five minutes, and the last try may take one.
 */
const NETWORK_WAIT_MS = 3 * 60_000;
const RETRY_MS = 1000;

/** For how long a renewed connection will do for the next run, too. Its token lasts fifteen minutes. */
const FRESH_MS = 5 * 60_000;

type IdentityNeeds = {
  getState(): Promise<{ user: { sub?: string } | null }>;
  readBoundOrg(): Promise<string | null>;
};

/** The server can't know the member by itself, and the window isn't trusted to say. */
export const createScheduledTaskIdentity =
  ({ getState, readBoundOrg }: IdentityNeeds) =>
  async (): Promise<TaskIdentity | null> => {
    const memberId = (await getState().catch(() => undefined))?.user?.sub;
    const organisationId = memberId && (await readBoundOrg().catch(() => null));
    return memberId && organisationId ? { memberId, organisationId } : null;
  };

type RenewalNeeds = {
  serverInfo(): Promise<ServerInfo>;
  getAccessToken(): Promise<string | null>;
  readBoundOrg(): Promise<string | null>;
  mintMcpToken(options?: { unattended?: RunAllowances }): Promise<McpTokenMint>;
  app: { version: string; buildSha?: string };
  memberKey: string;
};

type Connection = {
  organisationId: string;
  desired: Record<string, unknown>;
  isFresh: boolean;
  /** Whether the engine has one for the project. If not, it makes one when work begins there. */
  isOpen: boolean;
};

export function createMcpRenewals(needs: RenewalNeeds) {
  const { serverInfo, getAccessToken, readBoundOrg, mintMcpToken, app, memberKey } = needs;

  async function serverRequest(
    path: string,
    options: { method?: string; body?: string; headers?: object } = {},
  ) {
    const { running, baseUrl, ownerToken, clientToken } = await serverInfo();
    const token = ownerToken || clientToken;
    if (!running || !baseUrl || !token)
      throw new Error("The Brivane Plenvo server is not running.");
    const json = "application/json";
    const headers = { authorization: `Bearer ${token}`, accept: json, "content-type": json };
    const response = await fetch(baseUrl + path, {
      ...options,
      headers: { ...headers, ...options.headers },
    });
    if (response.ok) return fieldsOf(await response.json());
    await response.body?.cancel();
    throw new Error(`The Brivane Plenvo server answered ${response.status} for ${path}.`);
  }

  async function reconcile(path: string, payload: object) {
    const { usable, firstFailure } = await serverRequest(path, {
      method: "POST",
      headers: { "x-brivane-member": memberKey },
      body: JSON.stringify(payload),
    });
    if (usable === true) return;
    console.warn(
      "[scheduled-tasks] the agent's MCP connection is not usable after renewing it:",
      fieldsOf(firstFailure)["code"] ?? "unknown",
    );
  }

  /** Undefined when the cloud says that nobody is signed in. */
  const mint = (options?: { unattended: RunAllowances }) =>
    mintMcpToken(options).catch((error) => {
      if (errorCodeOf(error) !== "not_signed_in") throw error;
    });

  /**
   * A mint renews the sign-in when its access token doesn't last long enough. The cloud then ends the
   * former one, and with it the tokens of the agent's connections.
   */
  async function mintForRun(allowances: RunAllowances) {
    const accessToken = await getAccessToken();
    const minted = await mint({ unattended: allowances });
    return (
      minted && { token: minted.token, endsConnections: (await getAccessToken()) !== accessToken }
    );
  }

  /** Undefined for one that is missing or off: it is never set up or switched on without the member. */
  async function readConnection(workspaceId: string): Promise<Connection | undefined> {
    const organisationId = await readBoundOrg();
    if (!organisationId) return undefined;
    const health = await serverRequest(`${railOf(workspaceId)}/health`);
    const desired = fieldsOf(health["desired"]);
    if (!desired["present"] || fieldsOf(desired["config"])["enabled"] === false) return undefined;
    const isFresh = health["usable"] === true && wasJustRenewed(desired);
    const isOpen = fieldsOf(health["engine"])["status"] !== "not_checked";
    return { organisationId, desired, isFresh, isOpen };
  }

  /** False when nobody is signed in. */
  async function connect(workspaceId: string, { organisationId: id, desired }: Connection) {
    const token = await mint();
    if (!token) return false;
    const stored = fieldsOf(desired["org"]);
    const { slug, name } = stored["id"] === id ? stored : fieldsOf(null);
    const payload = buildCloudMcpReconcilePayload({
      workspaceId,
      token,
      org: { id, slug: textOf(slug), name: textOf(name) },
      fallbackUrl: textOf(fieldsOf(desired["config"])["url"]),
      trigger: "scheduled_run",
      app,
    });
    if (!payload) throw new Error("The agent's MCP connection has no address to reconcile.");
    await reconcile(`${railOf(workspaceId)}/reconcile`, payload);
    return true;
  }

  /** By organisation and project. */
  const underWay = new Map<string, Promise<boolean>>();

  function connectOnce(workspaceId: string, connection: Connection) {
    const key = `${connection.organisationId} ${workspaceId}`;
    const connecting =
      underWay.get(key) ??
      connect(workspaceId, connection).finally(() => void underWay.delete(key));
    underWay.set(key, connecting);
    return connecting;
  }

  async function renew({ workspaceId, allowances }: RunOfTask): Promise<McpRenewal> {
    if (!(await getAccessToken())) return SIGNED_OUT;
    const connection = await readConnection(workspaceId);
    if (!connection) return RENEWED;
    const run = await mintForRun(allowances);
    if (!run) return SIGNED_OUT;
    // A new connection cuts off what other runs and the member's chats are asking over this one.
    const isKept = connection.isFresh && !run.endsConnections;
    if (!isKept && !(await connectOnce(workspaceId, connection))) return SIGNED_OUT;
    if (run.endsConnections) void connectAgain(workspaceId);
    return { ok: true, unattendedToken: run.token };
  }

  /** Renews the open connections of all projects but one. Never rejects. */
  async function connectAgain(except?: string) {
    const warn = (error: unknown) =>
      console.warn(
        "[scheduled-tasks] could not renew the agent's MCP connection:",
        messageOf(error),
      );
    const { items } = fieldsOf(await serverRequest("/workspaces").catch(warn));
    for (const item of Array.isArray(items) ? items : []) {
      const { id, workspaceType } = fieldsOf(item);
      if (typeof id !== "string" || id === except || workspaceType === "remote") continue;
      const connection = await readConnection(id).catch(warn);
      if (connection?.isOpen) await connectOnce(id, connection).catch(warn);
    }
  }

  return {
    async renewMcpToken(run: RunOfTask): Promise<McpRenewal> {
      const deadline = steadyNow() + NETWORK_WAIT_MS;
      for (;;) {
        try {
          return await renew(run);
        } catch (error) {
          if (!isUnreachable(error) || steadyNow() >= deadline) throw error;
          await wait(RETRY_MS, undefined, { ref: false });
        }
      }
    },

    async mintUnattendedToken(allowances: RunAllowances): Promise<string> {
      const run = await mintForRun(allowances);
      if (!run) throw new Error("Nobody is signed in.");
      if (run.endsConnections) void connectAgain();
      return run.token;
    },
  };
}

const railOf = (workspaceId: string) =>
  `/workspace/${encodeURIComponent(workspaceId)}/mcp/${CLOUD_MCP_SERVER_NAME}`;

/** Only a renewal in this project tells when its token expires. */
function wasJustRenewed({ token, updatedAt }: Record<string, unknown>): boolean {
  const age = Date.now() - Number(updatedAt);
  return !!fieldsOf(fieldsOf(token)["metadata"])["expiresAt"] && age >= 0 && age < FRESH_MS;
}

/** Whether no answer came. A platform that answers with a failure has the same code, but no cause. */
const isUnreachable = (error: unknown) =>
  (error instanceof VantorClientError && error.cause !== undefined) ||
  (error instanceof BrivaneSignInError && error.host !== undefined);

/** The scheduler's timer doesn't run while the computer sleeps. */
export function wakeSchedulerOnResume(
  power: { on(event: "resume", listener: () => void): unknown },
  wake: () => Promise<void>,
): void {
  power.on("resume", () => {
    wake().catch((error) => {
      console.warn("[scheduled-tasks] could not wake the scheduler:", messageOf(error));
    });
  });
}
