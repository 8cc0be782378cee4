/** The page around a published page's frame, and the policy of what is inside. */
import { escapeHtml } from "../web-page.ts";
import type { Artifact } from "./store.ts";

/** No origin and no dialogs. Forms are allowed only so that their submit event fires. */
const SANDBOX =
  "allow-scripts allow-forms allow-downloads allow-popups allow-popups-to-escape-sandbox";

/** A page loads only its own files and the console's library: no network, frames or code from text. */
export function contentPolicy(origin: string, ownPath: string): string {
  const sources = [ownPath, "/a/lib/", "/a/sdk/"].map((path) => origin + path).join(" ");
  return [
    `sandbox ${SANDBOX}`,
    "default-src 'none'",
    ...["script-src", "style-src"].map((kind) => `${kind} 'unsafe-inline' ${sources}`),
    ...["img-src", "font-src", "media-src"].map((kind) => `${kind} data: blob: ${sources}`),
    "form-action 'none'",
  ].join("; ");
}

/** Passes the frame's calls of `brivane.data` on, with the visitor's session. */
const relay = (id: string) => `
addEventListener("message", async ({ source, data, ports: [port] }) => {
  if (source !== document.querySelector("iframe").contentWindow || !data?.brivaneData || !port) return;
  const call = { method: "POST", body: JSON.stringify(data.brivaneData) };
  const unavailable = { error: "unavailable", message: "The console can't be reached." };
  port.postMessage(await fetch("/a/${id}/records", call).then((reply) => reply.json()).catch(() => unavailable));
});`;

export function viewerPage(
  { id, title, owner, version }: Artifact,
  { origin, isEmbedded }: { origin: string; isEmbedded: boolean },
) {
  const heading = `<header><b>${escapeHtml(title)}</b> by ${escapeHtml(owner.name)}, version ${version}</header>`;
  const html = `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>
body { display: flex; flex-direction: column; height: 100vh; margin: 0; font: 14px system-ui }
header { padding: 10px 16px; border-bottom: 1px solid #ddd }
iframe { flex: 1; border: 0 }
</style>
<script>${relay(id)}</script>
${isEmbedded ? "" : heading}
<iframe title="${escapeHtml(title)}" sandbox="${SANDBOX}" src="/a/${id}/content"></iframe>`;
  const content = `${origin}/a/${id}/content`;
  return new Response(html, {
    headers: {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      // Whatever else the frame went to would be served this artifact's records.
      "content-security-policy": `frame-src ${content} ${content}/`,
    },
  });
}
