// The static page that a browser tab is left on after a sign-in. It has no script.
import { escapeHtml } from "@ombrelay/foundation/values/html";
import { type Language, shippedLanguage } from "@ombrelay/types/languages";

/**
 * A value that shippedLanguage finds no language for becomes English, so callers can pass a
 * setting they have not checked.
 */
export const pageLanguage = (value: unknown): Language => shippedLanguage(value) ?? "en";

/**
 * Goes into the page's style element as it stands, so no page data belongs in it. BRAND_MARK takes
 * its colours from the variables set here, so renaming one means renaming it there too. The
 * keyframes name no end state: each element settles into its ordinary style. With reduced motion
 * the texts only fade in and the mark stays still.
 */
const STYLE = `
:root{color-scheme:light dark;--page:#faf9f7;--ink:#1d2023;--quiet:#5b6269;--line:#d4d6d9;--mark:#7c3260;--fold:#f08a4b}
@media (prefers-color-scheme:dark){:root{--page:#17191b;--ink:#eceef0;--quiet:#a3aab1;--line:#3d4247;--mark:#d592bb;--fold:#ffc46b}}
body{display:grid;place-items:center;min-height:100vh;margin:0;background:var(--page);color:var(--ink);font:16px/1.5 system-ui,sans-serif}
main{width:min(400px,100vw - 32px);text-align:center}
h1{margin:0 0 8px;font-size:22px;font-weight:600}
p{margin:0;color:var(--quiet)}
a{display:inline-block;margin-top:24px;padding:8px 20px;border:1px solid var(--line);border-radius:999px;color:inherit;text-decoration:none}
a:hover{border-color:var(--quiet)}
h1,p,a{animation:rise 360ms ease-out both}
svg{margin-bottom:16px;animation:swell 900ms ease-in-out}
@keyframes rise{from{opacity:0;transform:translateY(8px)}}
@keyframes fade{from{opacity:0}}
@keyframes swell{40%{transform:scale(1.12)}}
@media (prefers-reduced-motion:reduce){h1,p,a{animation-name:fade}svg{animation:none}}
`;

/** The sheet of the app's icon, with its writing cut out. */
const BRAND_MARK =
  '<svg width="64" height="64" viewBox="180 160 720 720" aria-hidden="true">' +
  '<path fill="var(--fold)" d="M288 848L480 640H496V808a40 40 0 0 1-40 40Z"/>' +
  '<path fill="var(--mark)" d="M336 192H560a232 232 0 0 1 0 464H496L288 848V240a48 48 0 0 1 48-48Z"/>' +
  '<path stroke="var(--page)" stroke-width="64" stroke-linecap="round" d="M416 360H640M416 488H560"/>' +
  "</svg>";

type SmallPage = {
  language: Language;
  title: string;
  /** For the browser's tab; the title when absent. */
  documentTitle?: string;
  text: string;
  button?: { label: string; link: string } | undefined;
  showMark?: boolean;
};

/**
 * Title, text, label and link all pass through escapeHtml, so a caller hands over plain text;
 * markup in it would show up as text. The language goes in bare, since its type limits it to known
 * codes.
 */
export function firstRunAnswerPage(page: SmallPage): string {
  // The default covers only an absent documentTitle: an empty string would stay empty.
  const { language, title, documentTitle = title, text, button, showMark } = page;
  // Stays undefined without a button, and the template then writes nothing in its place.
  const link = button && `<a href="${escapeHtml(button.link)}">${escapeHtml(button.label)}</a>`;
  return `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(documentTitle)}</title>
<style>${STYLE}</style>
</head>
<body>
<main>${showMark ? BRAND_MARK : ""}<h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p>${link ?? ""}</main>
</body>
</html>
`;
}
