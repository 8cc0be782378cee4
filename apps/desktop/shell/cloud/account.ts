// The member's account as the rest of the shell uses it: the sign-in session and the cloud clients
// joined to each other. Making it reads nothing and touches no secure storage.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { Log } from "../sign-in/errors.ts";
import { type Leaving, onMemberLeft } from "../sign-in/member-left.ts";
import { createBrivaneAuthSession, type SessionOptions } from "../sign-in/session.ts";
import { createBrivaneApi } from "./account-api.ts";
import { createBoundOrgReader, type ServerInfo } from "./bound-org.ts";
import type { SessionsCallResult } from "./platform/console-calls.ts";
import { createSessionsHandOver } from "./platform/sessions-hand-over.ts";
import { createVantorClient, type VantorOptions } from "./platform/vantor-client.ts";

export type AccountNeeds = {
  signIn: Omit<SessionOptions, "onSignedOut" | "onAccessTokenRotated" | "beforeSignOut">;
  platformApi: Omit<VantorOptions, "getAccessToken" | "getOrgId" | "getFreshOrgId">;
  accountApi: Omit<Parameters<typeof createBrivaneApi>[0], "getAccessToken">;
  serverInfo(): Promise<ServerInfo | undefined>;
  log?: Log;
};

export type Account = ReturnType<typeof createAccount>;

export function createAccount(needs: AccountNeeds) {
  const { serverInfo, log = console } = needs;
  const logFailure = (doing: string, { code, status }: SessionsCallResult) =>
    log.warn(`[vantor] ${doing} failed: ${code ?? status}`);

  const session = createBrivaneAuthSession({
    log,
    ...needs.signIn,
    onSignedOut: (error) =>
      log.warn(
        `[brivane-auth] stored credentials could not be opened; signing in again is needed: ${explainFailure(error)}`,
      ),
    onAccessTokenRotated: (token): Promise<void> => sessionsHandOver.handOver(token),
    async beforeSignOut(token): Promise<void> {
      const result = await vantor.endSessions(token);
      if (!result.ok) logFailure("ending Console sessions at sign-out", result);
    },
  });
  const { getAccessToken } = session;
  const boundOrg = createBoundOrgReader({ serverInfo });
  const api = createBrivaneApi({ log, ...needs.accountApi, getAccessToken });
  const client = createVantorClient({
    ...needs.platformApi,
    getAccessToken,
    getOrgId: boundOrg.cached,
    getFreshOrgId: boundOrg.read,
  });
  const settingsListeners = new Set<(config: Promise<unknown>) => unknown>();
  const vantor = {
    ...client,
    getDesktopConfig() {
      const config = client.getDesktopConfig();
      for (const listener of settingsListeners) listener(config);
      return config;
    },
  };
  const sessionsHandOver = createSessionsHandOver({
    refreshSessions: vantor.refreshSessions,
    onFailed: (result) => logFailure("refreshing Console sessions", result),
  });
  onMemberLeft(session, () => {
    api.clear();
    sessionsHandOver.stop();
  });

  const organisationListeners = new Set<() => void>();
  let loggedOrgId: string | null | undefined;

  async function logOrganisation() {
    const id = await boundOrg.read();
    if (id !== loggedOrgId) log.info(`organisation binding changed: ${id ?? "none or unreadable"}`);
    loggedOrgId = id;
  }

  return {
    session,
    api,
    vantor,
    boundOrg,
    sessionsHandOver,

    /** For whatever holds a member's data. Subscribe at start-up; the listener must not throw. */
    onMemberLeft: (listener: (leaving: Leaving) => void) => onMemberLeft(session, listener),

    /** For whatever follows the organisation's settings. The listener must not throw. */
    onOrganisationChanged(listener: () => void) {
      organisationListeners.add(listener);
      return () => void organisationListeners.delete(listener);
    },

    /**
     * For whatever must never know the organisation's settings later than the window and the local server
     * do. The listener gets each request for them, and handles its failure.
     */
    onSettingsRequested(listener: (config: Promise<unknown>) => unknown) {
      settingsListeners.add(listener);
    },

    /** The page has written another organisation into the local server's settings. */
    noteOrganisationChanged() {
      boundOrg.invalidate();
      void logOrganisation();
      for (const listener of organisationListeners) listener();
    },

    /** Also hands the current token over, so that a console session outlives the first hour. */
    async startBrivaneKeepFresh() {
      await session.startKeepFresh();
      const token = await getAccessToken().catch(() => null);
      if (token) await sessionsHandOver.handOver(token);
    },
  };
}
