// Partitions. A stored one has a Chromium of its own, started at first use; one that lives in
// memory is a browser context of the default Chromium.
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Session } from "electron";
import { emitSafely } from "../api/events.ts";
import { addMembers, apiEmitter, apiStatics, type Emitting } from "../api/objects.ts";
import type { Browser } from "../chromium/browser.ts";
import { type Context, requireReady } from "../context.ts";

export type Place = { browser: Browser; browserContextId: string | undefined };

export type Partition = {
  name: string;
  session: Emitting<Session>;
  /** Where its files lie; nothing for a partition in memory. */
  folder: string | undefined;
  /** Starts its Chromium or context, unless that runs already. */
  open(): Promise<Place>;
  /** Whether it may hold anything, from this run or, where it is stored, an earlier one. */
  isUsed(): boolean;
  /** Adds a step that is finished before the partition's first page is made. */
  whenOpened(step: (place: Place) => Promise<unknown>): void;
};

/** One subject of a session. It returns its members of `Session`. */
export type SessionFeature = (partition: Partition) => Partial<Session>;

type Needs = Context & {
  startBrowser(profile: string, isDefault: boolean): Browser;
  features: SessionFeature[];
};

export type Sessions = ReturnType<typeof createSessions>;

export function createSessions(needs: Needs) {
  const { app } = needs;
  const partitions = new Map<string, Partition>();

  function folderOf(name: string): string | undefined {
    const userData = app.getPath("sessionData");
    if (name === "") return usable(join(userData, "Default Partition"));
    if (!name.startsWith("persist:")) return undefined;
    return usable(join(userData, "Partitions", encodeURIComponent(name.slice("persist:".length))));
  }

  async function openPlace({ name, folder }: Partition): Promise<Place> {
    const browser = folder
      ? needs.startBrowser(folder, name === "")
      : (await partition("").open()).browser;
    const context = folder ? undefined : await browser.send("Target.createBrowserContext", {});
    const browserContextId = context?.browserContextId;
    return { browser, browserContextId };
  }

  function create(name: string): Partition {
    const steps: ((place: Place) => Promise<unknown>)[] = [];
    let opened: Promise<Place> | undefined;
    const made: Partition = {
      name,
      session: apiEmitter<Session>("session", { isPersistent: () => made.folder !== undefined }),
      folder: folderOf(name),
      open: () =>
        (opened ??= openPlace(made).then(async (place) => {
          for (const step of steps) await step(place);
          return place;
        })),
      isUsed: () => opened !== undefined || (made.folder !== undefined && existsSync(made.folder)),
      whenOpened: (step) => void steps.push(step),
    };
    partitions.set(name, made);
    for (const feature of needs.features) addMembers<Session>(made.session, feature(made));
    emitSafely(app, "session-created", made.session);
    return made;
  }

  function partition(name: string): Partition {
    return partitions.get(name) ?? create(name);
  }

  function sessionOf(name: string): Session {
    requireReady(needs, "A session");
    return partition(name).session;
  }

  const session = apiStatics<typeof Electron.Session>("session", {
    fromPartition: sessionOf,
  });
  Object.defineProperty(session, "defaultSession", { get: () => sessionOf("") });

  return {
    session,
    partition,
    partitionOf: (wanted: Session) => [...partitions.values()].find((p) => p.session === wanted)!,
    /** Apps read the presence of these two as "has run here before". */
    markProfileAsUsed() {
      const userData = app.getPath("sessionData");
      const state = join(userData, "Local State");
      try {
        mkdirSync(join(userData, "Local Storage"), { recursive: true });
        if (!existsSync(state)) writeFileSync(state, "{}");
      } catch (error) {
        console.warn("The web view can't keep its state:", error);
      }
    },
  };
}

/**
 * Where a partition's folder can't be used, the real runtime goes on and keeps nothing. Chromium by
 * itself would not start.
 */
function usable(folder: string): string {
  try {
    if (lstatSync(folder, { throwIfNoEntry: false })) {
      readdirSync(folder);
      accessSync(folder, constants.W_OK);
    }
    return folder;
  } catch {
    const substitute = mkdtempSync(join(tmpdir(), "partition-"));
    process.on("exit", () => rmSync(substitute, { recursive: true, force: true }));
    return substitute;
  }
}
