/*
 * Builds a temporary home on the real disk, with the folder layout, the environment and the record
 * files that plugin tests need. Whatever is written goes through put, which takes paths relative
 * to that home. The caller has to run remove afterwards, since nothing here registers a clean-up.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pluginEnv, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import type { ChatFoldersEntry } from "../../core/added-folders/read-record.ts";

/** A member's home with the projects "A" and "B", the app's own folders, and the engine's environment. */
export async function createMemberDisk() {
  // The temporary folder can itself be behind a link, as on macOS. Without realpath, paths
  // compared as texts would differ.
  const home = await realpath(await mkdtemp(join(tmpdir(), "member-")));
  const userData = join(home, ".config", "app");
  const roots = resolveRoots({ platform: process.platform, env: {}, userData, home });
  const { runtimeConfigFile, tokensFile } = roots.server;
  const put = async (path: string, text = "") => {
    const file = join(home, path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
    return file;
  };
  // Cuts the home off because put joins it on again: "/tmp/member-1/x/y" becomes "/x/y", which
  // join still places inside the home.
  const beside = (name: string) => join(dirname(runtimeConfigFile), name).slice(home.length);
  const inHome = (name: string) => join(home, name);

  const disk = {
    home,
    roots,
    a: inHome("A"),
    b: inHome("B"),
    chat: inHome(CHAT_FOLDER_NAME),
    tokensFile,
    env: {
      ...pluginEnv(roots),
      HOME: "/engine/home",
      PWD: "/engine/folder",
      OPENCODE_CONFIG: runtimeConfigFile,
      OMBRELAY_SCRATCH_ROOT: roots.agent.scratch,
      OMBRELAY_INBOX_ROOT: roots.agent.inbox,
      OMBRELAY_COPIES_ROOT: roots.agent.copies,
    } as Record<string, string>,
    /** Writes a file in the home. */
    put,
    // A string is written as it stands, so a test can also store broken JSON.
    setProjects: (projects: Record<string, string[]> | string) =>
      put(
        beside("project-folders.json"),
        typeof projects === "string" ? projects : JSON.stringify(projects),
      ),
    // An object is wrapped in "chats", while a string has to be the whole document.
    setChats: (chats: Record<string, Partial<ChatFoldersEntry>> | string) =>
      put(
        beside("added-folders.json"),
        typeof chats === "string" ? chats : JSON.stringify({ chats }),
      ),
    remove: () => rm(home, { recursive: true, maxRetries: 10 }),
  };
  await disk.setProjects({ [disk.a]: [], [disk.b]: [], [disk.chat]: [] });
  await Promise.all(
    ["A/notes.md", "B/notes.md", "B/sub/x", `${CHAT_FOLDER_NAME}/notes.md`].map((path) =>
      put(path, "text"),
    ),
  );
  await put(tokensFile.slice(home.length), "token");
  return disk;
}

export type MemberDisk = Awaited<ReturnType<typeof createMemberDisk>>;
