/**
 * Builds responses for a browser: a small HTML page or a redirect. The page's title and lines pass
 * through this escape, which turns five special characters into decimal references, an ampersand
 * into number 38.
 */
export const escapeHtml = (text: string) =>
  text.replace(/[&<>"']/g, (found) => `&#${found.charCodeAt(0)};`);

/** A small page for a browser: a heading and some lines. */
export const webPage = (title: string, lines: string[], init: ResponseInit = {}) =>
  new Response(
    `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title>` +
      "<style>:root { color-scheme: light dark; font: 15px/1.5 system-ui } h1 { font-size: 20px }" +
      "body { max-width: 40rem; margin: 2rem auto; padding: 0 24px }</style>" +
      `<h1>${escapeHtml(title)}</h1>${lines.map((line) => `<p>${escapeHtml(line)}</p>`).join("")}`,
    { ...init, headers: { "content-type": "text/html; charset=utf-8", ...init.headers } },
  );

/**
 * The location is spread last, so an entry of that name in headers can't replace it.
 */
export const redirect = (location: string, headers: Record<string, string> = {}) =>
  new Response(null, { status: 302, headers: { ...headers, location } });
