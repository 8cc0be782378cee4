// The server's HTTP requests: one client for outside hosts, one for this computer.
import { BRIVANE_UPSTREAM_BASE } from "@ombrelay/foundation/build/build-settings";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { traceHeaders } from "@ombrelay/telemetry";
import { patientClients } from "./patient.ts";

type Address = string | URL;
type Fetch = (address: Address, options?: RequestInit) => Promise<Response>;

export const BRIVANE_API_ORIGIN = new URL(BRIVANE_UPSTREAM_BASE).origin;

/** For the loopback interface and the managed engine, whose streams may be silent for hours. */
export const loopbackFetch: Fetch = async (address, options) =>
  fetch(address, { ...(await patientClients()).forStreams, ...options });

let outsideClient: Promise<Fetch> | undefined;

/**
 * For every request that leaves the computer. Only the maker's own services get the trace headers.
 */
export async function externalFetch(address: Address, options?: RequestInit): Promise<Response> {
  const traced = withTrace(address, options);
  outsideClient ??= chooseOutsideClient();
  return (await outsideClient)(address, traced);
}

let vouched: () => readonly string[] = () => [];

/** Sets which other origins get the trace headers. `source` is called for each request. */
export function vouchBrivaneOrigins(source: () => readonly string[]): void {
  vouched = source;
}

function withTrace(address: Address, options?: RequestInit): RequestInit | undefined {
  const { traceparent } = traceHeaders();
  if (!traceparent || !isVouched(address)) return options;
  const headers = new Headers(options?.headers);
  if (!headers.has("traceparent")) headers.set("traceparent", traceparent);
  return { ...options, headers };
}

function isVouched(address: Address): boolean {
  const origin = originOf(address);
  if (!origin) return false;
  return origin === BRIVANE_API_ORIGIN || vouched().some((other) => originOf(other) === origin);
}

const originOf = (address: Address) => URL.parse(String(address))?.origin;

/**
 * The desktop's client would otherwise keep cookies and responses, and use them for whoever signs in
 * next.
 */
const ANONYMOUS = { credentials: "omit", cache: "no-store" } as const;

/** Inside the desktop, its network stack knows the system's proxy and certificates. */
async function chooseOutsideClient(): Promise<Fetch> {
  if (!process.versions["electron"]) return loopbackFetch;
  try {
    const runtime = "electron";
    const { net } = (await import(runtime)) as { net?: { fetch?: Fetch } };
    if (!net?.fetch) return loopbackFetch;
    return (address, options) =>
      net.fetch!(String(address), { ...ANONYMOUS, ...options }).catch(redirectOf);
  } catch {
    return loopbackFetch;
  }
}

/**
 * The desktop's `fetch` throws for a redirect it may not follow, where the platform's returns it. The
 * real status is lost, so every redirect is a 302.
 */
function redirectOf(error: unknown): Response {
  if (messageOf(error) !== "Redirect was cancelled") throw error;
  return new Response(null, { status: 302 });
}
