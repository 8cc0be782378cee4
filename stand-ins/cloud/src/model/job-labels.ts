/** The model's part in usage counting: it names the jobs that a chat's messages ask for. */
const JOBS = Object.entries({
  write_document: /\bwrite\b/i,
  translate: /\btranslate\b/i,
  summarise: /\bsummari[sz]e\b/i,
  draft_email: /\be?mail\b/i,
  find_files: /\b(list|find|search)\b/i,
  review_document: /\b(read|review)\b/i,
  code: /\brun\b/i,
});

/** The jobs as JSON, or undefined when the words ask for no label. */
export function labelAnswer(words: string): string | undefined {
  const [, counted = "", messages] =
    /^Jobs already counted for this chat: (.*)\.\n([\s\S]*)$/.exec(words) ?? [];
  if (messages === undefined) return undefined;
  // To try the app with a model that ignores its instructions.
  if (/\bramble\b/i.test(messages)) return `Let me think about that. ${messages}`;
  const asked = JOBS.filter(([job, pattern]) => pattern.test(messages) && !counted.includes(job));
  return JSON.stringify({ jobs: asked.map(([job]) => job) });
}
