import { readFile } from "node:fs/promises";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { UiControlDiscovery } from "@ombrelay/types/desktop/ui-control";

type Call = { route: string; body?: object; signal: AbortSignal };

/** Returns the bridge's JSON text. Throws a sentence for the agent when the app is out of reach. */
export async function callBridge(discoveryFile: string | undefined, { route, body, signal }: Call) {
  const { baseUrl, token } = await readDiscovery(discoveryFile);
  const response = await fetch(`${baseUrl}/${route}`, {
    method: body ? "POST" : "GET",
    headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
    body: body && JSON.stringify(body),
    signal,
  }).catch((cause) => {
    throw new Error(`The app did not answer at ${baseUrl}. Check that it is running.`, { cause });
  });
  const text = await response.text();
  return { text, isError: !response.ok || fieldsOf(JSON.parse(text)).ok === false };
}

/** Read at every call, since each start of the app has a new port and a new token. */
async function readDiscovery(file: string | undefined): Promise<UiControlDiscovery> {
  if (!file) {
    throw new Error("Set OMBRELAY_UI_CONTROL_DISCOVERY to the app's ombrelay-ui-control.json.");
  }
  try {
    return JSON.parse(await readFile(file, "utf8"));
  } catch (cause) {
    throw new Error(`The app is not running: ${file} cannot be read. Start the app.`, { cause });
  }
}
