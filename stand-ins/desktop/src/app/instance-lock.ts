// The single-instance lock. It is taken synchronously, so it is made of files: the lock names its
// holder, and a second start leaves its command line in a folder that the holder watches.
import { randomUUID } from "node:crypto";
import * as fs from "node:fs";
import { join } from "node:path";
import type { App } from "electron";
import { raise } from "../api/events.ts";
import type { Context } from "../context.ts";
import { identityOf } from "../process-identity.ts";

export function instanceLockMembers({ app }: Pick<Context, "app">) {
  let release: (() => void) | undefined;
  process.on("exit", () => release?.());

  function collect(inbox: string) {
    if (!fs.existsSync(inbox)) return;
    for (const name of fs.readdirSync(inbox).filter((file) => file.endsWith(".json"))) {
      const { argv, cwd, data } = JSON.parse(fs.readFileSync(join(inbox, name), "utf8"));
      fs.rmSync(join(inbox, name));
      raise(app, "second-instance", {}, argv, cwd, data);
    }
  }

  return {
    requestSingleInstanceLock(data) {
      if (release) return true;
      const lock = join(app.getPath("userData"), "SingletonLock");
      const inbox = join(app.getPath("userData"), "SingletonSocket");
      fs.mkdirSync(inbox, { recursive: true, mode: 0o700 });
      const draft = join(inbox, randomUUID());
      const earlier = fs.readdirSync(inbox).filter((file) => file.endsWith(".json"));
      if (!take(lock, draft)) {
        fs.writeFileSync(draft, JSON.stringify({ argv: process.argv, cwd: process.cwd(), data }));
        fs.renameSync(draft, `${draft}.json`);
        return false;
      }
      // These were meant for a holder that has ended.
      for (const name of earlier) fs.rmSync(join(inbox, name), { force: true });
      const collectWhenReady = () => void app.whenReady().then(() => collect(inbox));
      const watcher = fs.watch(inbox, collectWhenReady);
      collectWhenReady();
      release = () => {
        watcher.close();
        fs.rmSync(lock, { force: true });
        release = undefined;
      };
      return true;
    },
    hasSingleInstanceLock: () => release !== undefined,
    releaseSingleInstanceLock: () => release?.(),
  } satisfies Partial<App>;
}

function take(lock: string, draft: string): boolean {
  fs.writeFileSync(draft, identityOf(process.pid) ?? "");
  try {
    if (fs.existsSync(lock)) {
      const holder = fs.readFileSync(lock, "utf8");
      if (identityOf(Number.parseInt(holder, 10)) === holder) return false;
      fs.rmSync(lock, { force: true });
    }
    // A hard link appears with its content at once, and fails when another start was faster.
    fs.linkSync(draft, lock);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  } finally {
    fs.rmSync(draft);
  }
}
