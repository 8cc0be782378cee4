// A server whose one project holds some files, with a folder outside it that must stay untouched.
import { mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { runProjectServer } from "./project-server.ts";

type Settings = Parameters<typeof runProjectServer>[1];
export type Items = Record<string, unknown>[];

export const MANUAL: Settings = { options: { approvalMode: "manual" } };

export async function runFileServer(
  t: TestContext,
  files: Record<string, string | Buffer> = {},
  settings: Settings = {},
) {
  const server = await runProjectServer(t, settings);
  const outside = join(server.folder, "outside");
  async function put(path: string, content: string | Buffer) {
    await mkdir(dirname(join(server.site, path)), { recursive: true });
    await writeFile(join(server.site, path), content);
  }
  for (const [path, content] of Object.entries(files)) await put(path, content);
  await put("../outside/secret.md", "secret");

  return {
    ...server,
    outside,
    put,
    textOf: (path: string) => readFile(join(server.site, path), "utf8"),

    /** Puts a link to the outside folder at the path, in place of what is there. */
    async linkOut(path: string) {
      await rm(join(server.site, path), { recursive: true, force: true });
      await symlink(outside, join(server.site, path), "junction");
    },

    /** Waits for the next approval, does something while it is open, and replies. */
    async decide(reply: "allow" | "deny", meanwhile?: () => Promise<unknown>) {
      for (; !t.signal.aborted; await nextTurn()) {
        const [asked] = (await server.ask("GET /approvals", { as: "host" })).body["items"] as Items;
        if (!asked) continue;
        await meanwhile?.();
        await server.ask(`POST /approvals/${asked["id"]}`, { as: "host", body: { reply } });
        return asked;
      }
      throw new Error("No approval was asked for.");
    },
  };
}
