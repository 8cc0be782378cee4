// Has the engine begin a sign-in at one of the member's connectors. No program is started for it:
// the request goes through the local server, which confines it to the member's projects.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { type ExecResult, execResult } from "@ombrelay/types/desktop/exec-result";
import type { OmbrelayServerInfo } from "@ombrelay/types/desktop/runtime";

const TIMEOUT_MS = 60_000;

/** The result's `stdout` is the address at which the member signs in. */
export async function beginMcpSignIn(
  { baseUrl, clientToken }: Pick<OmbrelayServerInfo, "baseUrl" | "clientToken">,
  projectDir: string,
  serverName: string,
): Promise<ExecResult> {
  const failed = (reason: string) => execResult(false, "", reason);
  // A slash, "." and ".." would lead to another route even when encoded.
  if (!projectDir || /^\.{0,2}$|\//.test(serverName)) {
    return failed("A project's folder and a connector's name are required.");
  }
  if (!baseUrl) return failed("The agent isn't running. Start it, then sign in again.");
  try {
    const response = await fetch(`${baseUrl}/opencode/mcp/${encodeURIComponent(serverName)}/auth`, {
      method: "POST",
      headers: {
        authorization: `Bearer ${clientToken}`,
        "x-opencode-directory": encodeURIComponent(projectDir),
      },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    const { authorizeUrl, message, data } = fieldsOf(jsonIn(await response.text()));
    if (!response.ok) {
      // The server's errors have `message`, the engine's `data.message`.
      const reason = textOf(message) ?? textOf(fieldsOf(data).message);
      return failed(reason ?? `The sign-in couldn't begin (status ${response.status}).`);
    }
    // The connector chose this address, and the window is going to open it.
    const url = URL.parse(textOf(authorizeUrl) ?? "");
    if (url?.protocol === "https:" || url?.protocol === "http:") return execResult(true, url.href);
    return failed(`${serverName} gave no web address to sign in at.`);
  } catch (error) {
    return failed(`The sign-in couldn't begin: ${messageOf(error)}`);
  }
}
