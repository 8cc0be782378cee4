// Finds keys and passwords in a skill's files, so that none leaves the computer with it.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { listFiles, type SkillDraftFile } from "./folder-files.ts";

const KINDS = [
  { kind: "private-key", words: "a private key", form: /-----BEGIN [A-Z ]*PRIVATE KEY/ },
  { kind: "aws-access-key", words: "an AWS access key", form: /\bAKIA[A-Z0-9]{16}\b/ },
  {
    kind: "github-token",
    words: "a GitHub token",
    form: /\b(?:gh[pousr]_[A-Za-z0-9]{36}|github_pat_\w{22})/,
  },
  { kind: "slack-token", words: "a Slack token", form: /\bxox[abprs]-[A-Za-z0-9-]{10}/ },
  { kind: "api-key", words: "an API key", form: /\bsk-[\w-]{20}/ },
  { kind: "google-api-key", words: "a Google API key", form: /\bAIza[\w-]{35}/ },
  {
    kind: "secret-assignment",
    words: "a password or secret",
    form: /(?:api[_-]?key|secret|token|password)\s*[:=]\s*["']?[\w\-/+=]{16}/i,
  },
] as const;

export type SecretKind = (typeof KINDS)[number]["kind"];
export type SkillSecret = { file: string; kind: SecretKind };

/** Larger files can't be shared, nor saved from a draft. */
const LARGEST_SCANNED = 8 * 1024 * 1024;

export const findSecrets = (text: string): SecretKind[] =>
  KINDS.filter(({ form }) => form.test(text)).map(({ kind }) => kind);

/** What the kind is called in a sentence. */
export const secretWords = (kind: SecretKind): string =>
  KINDS.find((known) => known.kind === kind)!.words;

/** The secrets in the listed files. Binary and unreadable files count as having none. */
export const secretsInFiles = (folder: string, files: readonly SkillDraftFile[]): SkillSecret[] =>
  files
    .filter(({ size }) => size <= LARGEST_SCANNED)
    .flatMap(({ path: file }) =>
      findSecrets(textOf(join(folder, file))).map((kind) => ({ file, kind })),
    );

/** Links are skipped, as sharing skips them: one link must not hide the secrets in other files. */
export function secretsInFolder(folder: string): SkillSecret[] {
  const listing = listFiles(folder, { skipsLinks: true });
  return "files" in listing ? secretsInFiles(folder, listing.files) : [];
}

function textOf(path: string): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(readFileSync(path));
  } catch {
    return "";
  }
}
