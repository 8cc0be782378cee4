// How the keys look that services hand out. Each user of them cuts them out in its own way.
export const TOKEN_FORMS = {
  "aws-access-key": /\bAKIA[A-Z0-9]{16}\b/,
  "github-token": /\b(?:gh[pousr]_[A-Za-z0-9]{36}|github_pat_\w{22})\w*/,
  "slack-token": /\bxox[abprs]-[A-Za-z0-9-]{10,}/,
  "api-key": /\bsk-[\w-]{20,}/,
  "google-api-key": /\bAIza[\w-]{35}/,
} as const;

/** The tokens that this app and its organisations' rails hand out. */
const OWN_TOKENS = /\bzq(?:[thc]|_mcp_at)_[\w-]+/;

/** Any of them, for all matches in a text. */
export const anyToken = () =>
  new RegExp(
    [...Object.values(TOKEN_FORMS), OWN_TOKENS].map(({ source }) => source).join("|"),
    "g",
  );
