/** Markdown files with front matter: skills, agents and commands. */
import { readdir, readFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { parse } from "yaml";

export type Document = {
  file: string;
  /** The path below its folder without ".md", with "/" between folder names. */
  name: string;
  head: Record<string, unknown>;
  body: string;
};

/** Every document at any depth of the folders, in a steady order. A missing folder holds none. */
export async function documentsIn(folders: string[], isWanted: (fileName: string) => boolean) {
  const found = folders.map(async (folder) => {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(
      noneIfMissing,
    );
    const files = entries
      .filter((entry) => !entry.isDirectory() && isWanted(entry.name))
      .map((entry) => join(entry.parentPath, entry.name))
      .sort();
    return Promise.all(files.map((file) => readDocument(file, folder)));
  });
  return (await Promise.all(found)).flat();
}

/** For a folder that need not be there. One that can't be read must not pass for an empty one. */
export function noneIfMissing(error: NodeJS.ErrnoException): never[] {
  if (error.code === "ENOENT") return [];
  throw error;
}

async function readDocument(file: string, folder: string): Promise<Document> {
  const { head, body } = splitDocument(await readFile(file, "utf8"));
  const name = relative(folder, file).split(sep).join("/").replace(/\.md$/, "");
  return { file, name, head, body };
}

function splitDocument(text: string): Pick<Document, "head" | "body"> {
  const match = /^\uFEFF?---\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)(.*)$/s.exec(text);
  if (!match) return { head: {}, body: text.trim() };
  return { head: readHead(match[1] ?? ""), body: (match[2] ?? "").trim() };
}

/** Front matter is written by hand: invalid YAML still yields its plain `name: value` lines. */
function readHead(text: string): Record<string, unknown> {
  try {
    const head = parse(text);
    if (typeof head === "object" && head && !Array.isArray(head)) return head;
  } catch {
    const lines = text.matchAll(/^([\w-]+):[ \t]*(.+?)[ \t]*$/gm);
    return Object.fromEntries(Array.from(lines, ([, name, value]) => [name, value]));
  }
  return {};
}

export const isMarkdown = (fileName: string) => fileName.endsWith(".md");
export const isSkill = (fileName: string) => fileName === "SKILL.md";
