// Shows what the model wrote. That text is untrusted, and this page holds the bridge to the computer.
import DOMPurify from "dompurify";
import { Marked } from "marked";
import { memo } from "react";

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

const marked = new Marked({
  breaks: true,
  renderer: {
    // HTML is shown as the text it is.
    html: ({ text }) => escapeHtml(text),
    // An image would be fetched unasked, and its address can carry what the agent has read.
    image: ({ href, text }) => `<a href="${escapeHtml(href)}">${escapeHtml(text || href)}</a>`,
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
});

const TAGS =
  "a blockquote br code del em h1 h2 h3 h4 h5 h6 hr li ol p pre strong table tbody td th thead tr ul";

function toHtml(text: string) {
  return DOMPurify.sanitize(marked.parse(text, { async: false }), {
    ALLOWED_TAGS: TAGS.split(" "),
    ALLOWED_ATTR: ["href", "start"],
    ADD_URI_SAFE_ATTR: ["start"],
    // The shell decides where a click on one of these leads.
    ALLOWED_URI_REGEXP: /^(?:https?|mailto):/i,
  });
}

export const Markdown = memo(({ text }: { text: string }) => (
  // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above
  <div className="markdown" dangerouslySetInnerHTML={{ __html: toHtml(text) }} />
));
