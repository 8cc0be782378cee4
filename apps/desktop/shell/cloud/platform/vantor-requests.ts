// The one path of a call to the cloud platform as the member. Callers name a method, a path and a
// body; they never see the token, and no failure here signs the member out.
import type { VantorAnswer } from "@ombrelay/types/desktop/cloud";
import type { GetAccessToken } from "../../sign-in/access-tokens.ts";
import { isSuccess, sendWithTokenRetry } from "../token-retry.ts";
import { assertVantorPath } from "./path-guard.ts";
import { errorFromAnswer, vantorError } from "./vantor-errors.ts";
import { type Exchange, type ExchangeOptions, readSetting, send } from "./vantor-exchange.ts";

export const VANTOR_ORG_HEADER = "x-ombrelay-org-id";
export const TESSEL_API_ORG_HEADER = "x-brivane-org";
const API_PATH = "/api/vantor";

type Setting = () => string | null | undefined | Promise<string | null | undefined>;

/** Every function is called anew for each call, so that a change applies to the next one. */
export type RequestOptions = ExchangeOptions & {
  getAccessToken: GetAccessToken;
  /** The bound organisation; a remembered copy will do. */
  getOrgId: Setting;
  getFreshOrgId?: Setting;
  getBaseUrl: Setting;
  /** When set, every call goes to this address instead of the base. */
  getTesselApiUrl?: Setting;
  getConsoleUrl?: Setting;
};

export type VantorRequest = Omit<Exchange, "headers"> & {
  path: unknown;
  toConsole?: boolean;
  minValidityMs?: number;
};

export type VantorRequests = ReturnType<typeof createVantorRequests>;

export function createVantorRequests(options: RequestOptions) {
  const readUrl = async (read?: Setting) => (await readSetting(read)).replace(/\/+$/, "");
  const orgId = () => readSetting(options.getOrgId);

  async function consoleBase() {
    const url = await readUrl(options.getConsoleUrl);
    if (!url) throw vantorError("console_unconfigured");
    return url;
  }

  async function target({ toConsole = false }: { toConsole?: boolean } = {}) {
    const tesselApiUrl = await readUrl(options.getTesselApiUrl);
    if (tesselApiUrl) {
      const base = toConsole ? await consoleBase() : tesselApiUrl;
      return { base, orgHeader: TESSEL_API_ORG_HEADER };
    }
    const cloud = await readUrl(options.getBaseUrl);
    if (!cloud) throw vantorError("vantor_unavailable");
    const base = cloud.toLowerCase().endsWith(API_PATH) ? cloud : cloud + API_PATH;
    return { base, orgHeader: VANTOR_ORG_HEADER };
  }

  async function accessToken(forceRefresh: boolean, minValidityMs = 0) {
    const token = await options.getAccessToken({ forceRefresh, minValidityMs }).catch((cause) => {
      throw vantorError("vantor_unavailable", { cause });
    });
    if (!token) throw vantorError("not_signed_in");
    return token;
  }

  /**
   * For the organisation given ("" for none), else the remembered one. Returns the response
   * whatever its status.
   */
  async function request(call: VantorRequest, forOrgId?: string): Promise<VantorAnswer> {
    const { base, orgHeader } = await target(call);
    const { path } = call;
    assertVantorPath(path, base);
    const org = forOrgId?.trim() ?? (await orgId());
    const answer = await sendWithTokenRetry(async ({ forceRefresh }) => {
      const authorization = `Bearer ${await accessToken(forceRefresh, call.minValidityMs)}`;
      const headers = { authorization, ...(org && { [orgHeader]: org }) };
      return await send(options, base + path, { ...call, headers });
    });
    if (answer.status !== 401) return answer;
    // The identity provider has just vouched for the member, so the fault is the cloud's.
    throw vantorError("vantor_unavailable", { reference: answer.reference });
  }

  return {
    request,
    /** Returns the body of a success, and throws for any other status. */
    requestOk: async (call: VantorRequest, forOrgId?: string) =>
      successOf(await request(call, forOrgId)).json,
    /** For a fixed path: no token, no organisation, no retry. */
    sendAsIs: async (path: string, exchange: Exchange & { toConsole?: boolean } = {}) =>
      await send(options, (await target(exchange)).base + path, exchange),
    orgId,
    freshOrgId: () => readSetting(options.getFreshOrgId ?? options.getOrgId),
    consoleBase,
  };
}

export function successOf(answer: VantorAnswer) {
  if (!isSuccess(answer)) throw errorFromAnswer(answer);
  return answer;
}

/** A template tag that percent-encodes every value put into a path. */
export const route = (pieces: TemplateStringsArray, ...values: unknown[]) =>
  String.raw(pieces, ...values.map((value) => encodeURIComponent(String(value ?? ""))));
