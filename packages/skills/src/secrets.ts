// Finds keys and passwords in a skill's files, so that none leaves the computer with it.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { TOKEN_FORMS } from "@ombrelay/foundation/values/token-forms";
import { listFiles, type SkillDraftFile } from "./folder-files.ts";
import { isLeftOutOfShares } from "./names.ts";

const KINDS = [
  { kind: "private-key", words: "a private key", form: /-----BEGIN [A-Z ]*PRIVATE KEY/ },
  { kind: "aws-access-key", words: "an AWS access key", form: TOKEN_FORMS["aws-access-key"] },
  { kind: "github-token", words: "a GitHub token", form: TOKEN_FORMS["github-token"] },
  { kind: "slack-token", words: "a Slack token", form: TOKEN_FORMS["slack-token"] },
  { kind: "api-key", words: "an API key", form: TOKEN_FORMS["api-key"] },
  { kind: "google-api-key", words: "a Google API key", form: TOKEN_FORMS["google-api-key"] },
  {
    kind: "secret-assignment",
    words: "a password or secret",
    form: /(?:api[_-]?key|secret|token|password)\s*[:=]\s*["']?[\w\-/+=]{16}/i,
  },
] as const;

export type SecretKind = (typeof KINDS)[number]["kind"];
export type SkillSecret = { file: string; kind: SecretKind };

/** More than any skill that can be shared. */
const MOST_SCANNED = { files: 1000, bytes: 10 * MIB };

export const findSecrets = (text: string): SecretKind[] =>
  KINDS.filter(({ form }) => form.test(text)).map(({ kind }) => kind);

/** What the kind is called in a sentence. */
export const secretWords = (kind: SecretKind): string =>
  KINDS.find((known) => known.kind === kind)!.words;

/** The secrets in the listed files. Binary and unreadable files count as having none. */
export async function secretsInFiles(
  folder: string,
  files: readonly SkillDraftFile[],
): Promise<SkillSecret[]> {
  const found: SkillSecret[] = [];
  for (const { path: file } of files) {
    const kinds = findSecrets(await textOf(join(folder, file)));
    found.push(...kinds.map((kind) => ({ file, kind })));
  }
  return found;
}

/** Links are skipped, as sharing skips them: one link must not hide the secrets in other files. */
export async function secretsInFolder(folder: string): Promise<SkillSecret[]> {
  const listing = await listFiles(folder, { skipsLinks: true });
  return "files" in listing ? secretsInFiles(folder, scannedOf(listing.files)) : [];
}

/** The files of a skill of any size that are scanned: above all those that sharing would send. */
function scannedOf(files: readonly SkillDraftFile[]): SkillDraftFile[] {
  const { sent = [], left = [] } = Object.groupBy(files, ({ path }) =>
    isLeftOutOfShares(path) ? "left" : "sent",
  );
  const scanned = new Set<SkillDraftFile>();
  let bytes = 0;
  for (const file of [...sent, ...left].slice(0, MOST_SCANNED.files)) {
    if (bytes + file.size > MOST_SCANNED.bytes) continue;
    bytes += file.size;
    scanned.add(file);
  }
  return files.filter((file) => scanned.has(file));
}

async function textOf(path: string): Promise<string> {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(await readFile(path));
  } catch {
    return "";
  }
}
