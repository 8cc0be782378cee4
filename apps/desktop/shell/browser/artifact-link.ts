// A published artifact's link would only show the console's sign-in in a tab, so it opens for the
// member in the side panel. This is what the agent and the tab get in its place.
import { escapeHtml } from "@ombrelay/foundation/values/html";

export const ARTIFACT_LINK_NOTICE =
  "That link is a published Artifact. It is now open for the member in the side panel. To read its contents, use the read_artifact tool with this link.";

const STYLE = ":root{color-scheme:light dark}body{margin:24px;font:14px/1.5 system-ui,sans-serif}";

export function artifactLinkNoticeUrl(title: string, text: string): string {
  const page = `<!doctype html><style>${STYLE}</style><title>${escapeHtml(title)}</title><body>${escapeHtml(text)}</body>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(page.toWellFormed())}`;
}
