// Reaches the maker's web console as the member without giving the page a credential: the cloud
// mints a single-use address, which goes from here straight to the browser.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ConsoleRequest } from "@ombrelay/types/desktop/cloud";
import { consoleOriginOf } from "../addresses.ts";
import { isSuccess } from "../token-retry.ts";
import { destinationFields } from "./console-request.ts";
import { answerCodeOf, VantorClientError, vantorError } from "./vantor-errors.ts";
import { readSetting } from "./vantor-exchange.ts";
import type { VantorRequests } from "./vantor-requests.ts";

const SESSIONS_TIMEOUT_MS = 8000;
const END_SESSIONS_TIMEOUT_MS = 3000;

export type ConsoleOptions = {
  openExternal?(url: string): Promise<{ ok: boolean }>;
  getDesktopInstanceId?(): Promise<string | null>;
};

export type SessionsCallResult = { ok: boolean; status?: number; code?: string };

export function createConsoleCalls(requests: VantorRequests, options: ConsoleOptions) {
  const instanceId = async () => (await readSetting(options.getDesktopInstanceId)) || undefined;

  async function mintHandoff(request: ConsoleRequest) {
    const subject = destinationFields(request);
    const { destination = "dashboard", orgId } = request;
    const body = { destination, desktopInstanceId: await instanceId(), ...subject };
    const call = { method: "POST", path: "/v1/console/handoff", body, toConsole: true };
    const { url } = fieldsOf(await requests.requestOk(call, orgId || undefined));
    // With any other scheme, the cloud's response could start some other program on this computer.
    if (typeof url !== "string" || !consoleOriginOf(url)) throw vantorError("invalid_console_url");
    return new URL(url);
  }

  /** Uses the token it is given, so that handing one over cannot loop back into a refresh. */
  async function sessionsCall(
    path: string,
    accessToken: string,
    timeoutMs: number,
  ): Promise<SessionsCallResult> {
    if (!accessToken) return { ok: false, code: "not_signed_in" };
    const desktopInstanceId = await instanceId();
    if (!desktopInstanceId) return { ok: false, code: "no_desktop_instance" };
    try {
      const answer = await requests.sendAsIs(path, {
        method: "POST",
        headers: { authorization: `Bearer ${accessToken}` },
        body: { desktopInstanceId },
        timeoutMs,
        toConsole: true,
      });
      const { status, json } = answer;
      return isSuccess(answer)
        ? { ok: true, status }
        : { ok: false, status, code: answerCodeOf(json) };
    } catch (error) {
      const code = error instanceof VantorClientError ? error.code : "vantor_unavailable";
      return { ok: false, code };
    }
  }

  return {
    async openConsole(request: ConsoleRequest = {}) {
      const { href } = await mintHandoff(request);
      const opening = await options.openExternal?.(href);
      if (!opening?.ok) throw vantorError("open_external_failed");
      return { opened: true } as const;
    },

    /** A handoff's code, for the shell to redeem into the cookies of its own views. */
    async mintConsoleEntry() {
      const { origin } = new URL(await requests.consoleBase());
      const url = await mintHandoff({ destination: "dashboard" });
      const code = url.searchParams.get("code");
      if (!code || url.origin !== origin) throw vantorError("invalid_console_url");
      return { origin, code };
    },

    /** Moves this installation's console sessions to a new access token. Never throws. */
    refreshSessions: (accessToken: string, { timeoutMs = SESSIONS_TIMEOUT_MS } = {}) =>
      sessionsCall("/v1/console/sessions/refresh", accessToken, timeoutMs),

    /** Ends this installation's console sessions. Never throws. */
    endSessions: (accessToken: string, { timeoutMs = END_SESSIONS_TIMEOUT_MS } = {}) =>
      sessionsCall("/v1/console/sessions/end", accessToken, timeoutMs),
  };
}
