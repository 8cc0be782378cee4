// The Host card's facts, and whether the server takes the page's token.
import { path } from "./address.ts";
import { byId, messageOf, setStatus, show } from "./elements.ts";
import { apiFetch } from "./requests.ts";
import { readToken } from "./stored.ts";

type Capabilities = {
  serverVersion?: string;
  sandbox?: { enabled?: boolean; backend?: string };
  toolProviders?: { files?: { injection?: boolean } };
};

export function showWorkspaceUrl(workspaceId: string): void {
  const url = location.origin + path`/w/${workspaceId}`;
  const link = Object.assign(document.createElement("a"), { href: url, textContent: url });
  link.target = "_blank";
  link.rel = "noreferrer";
  byId("workspace-url").replaceChildren(link);
}

/** The scope of the page's own token, when the server tells it. */
export const readScope = () =>
  apiFetch<{ actor?: { scope?: string } }>("/whoami").then(
    (answer) => answer?.actor?.scope,
    () => undefined,
  );

export async function refreshHost(workspaceId: string): Promise<void> {
  // Reading the token also moves one from the URL into storage. Without a token no request is
  // made.
  if (!readToken()) {
    show("connection", "token missing", "bad");
    return setStatus("Add #token=... to the URL fragment", "bad");
  }
  // A failed request is shown here and not thrown, so main still goes on to start the chat.
  try {
    const status = await apiFetch<{ version?: string }>("/status");
    // An empty answer becomes an empty object, and its facts then show as "-". The fields are
    // filled only after both requests succeed, so a failure leaves the former facts in place.
    const { serverVersion, sandbox, toolProviders }: Capabilities =
      (await apiFetch("/capabilities")) ?? {};
    const files = toolProviders?.files;
    show("origin", location.origin);
    show("workspace", workspaceId);
    show("server", serverVersion ?? status?.version ?? "-");
    show("sandbox", sandbox ? `${sandbox.backend} (${sandbox.enabled ? "on" : "off"})` : "-");
    show("file-injection", files ? (files.injection ? "upload" : "no upload") : "-");
  } catch (error) {
    show("connection", "disconnected", "bad");
    return setStatus(messageOf(error, "Disconnected"), "bad");
  }
  show("connection", "connected", "good");
  setStatus("Connected", "good");
  // The scope comes last because it is optional: readScope turns a failed request into undefined,
  // which shows "scope: unknown" and leaves the connected state as it is.
  show("scope", `scope: ${(await readScope()) ?? "unknown"}`);
}
