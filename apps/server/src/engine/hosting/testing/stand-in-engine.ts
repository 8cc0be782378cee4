// Engines for tests: the stand-in as a real process in folders of its own, and small programs in its place.
import { randomUUID } from "node:crypto";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import type { TestContext } from "node:test";
import { fileURLToPath } from "node:url";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { buildManagedOpencodeEnv } from "../../../agent/environment/engine-environment.ts";
import { createManagedOpencodeServer, type ManagedOpencodeOptions } from "../process.ts";

/**
 * Six levels up from this folder is the one that holds `apps`, so moving this file means changing
 * the path.
 */
const STAND_IN = fileURLToPath(
  new URL("../../../../../../stand-ins/engine/bin/opencode-stand-in.mjs", import.meta.url),
);

export type EnginePlace = Awaited<ReturnType<typeof createEnginePlace>>;

export async function createEnginePlace(t: TestContext) {
  // The temporary folder can be a symbolic link, as on macOS. Resolving it first keeps these paths
  // equal to those a process reports for itself.
  const root = await realpath(await mkdtemp(join(tmpdir(), "managed-engine-")));
  const work = join(root, "work");
  // The home and data folders lie under the test's root and no variables are passed in, which
  // keeps the member's real folders out of the test.
  const roots = resolveRoots({
    platform: process.platform,
    env: {},
    home: join(root, "home"),
    userData: join(root, "app"),
  });
  const configFile = roots.engine.runtimeConfigFile;
  for (const folder of [work, dirname(configFile)]) await mkdir(folder, { recursive: true });
  await writeFile(configFile, "{}");
  const env = {
    ...buildManagedOpencodeEnv({
      roots,
      runtimeConfigPath: configFile,
      engineConfigRoot: roots.engine.configRoot,
      serverUrl: "http://127.0.0.1:1",
      serverToken: "the server's token",
      memberEnv: {},
    }),
    // The stand-in runs on the Node that runs the test.
    PATH: [dirname(process.execPath), process.env["PATH"]].join(delimiter),
  };

  // Filled by each start and read only when the test is over. Engines are closed before the root
  // is deleted, since they work inside it; the retries cover files that are released late, as on
  // Windows.
  const ends: (() => Promise<void>)[] = [];
  t.after(async () => {
    await Promise.all(ends.map((end) => end()));
    await rm(root, { recursive: true, maxRetries: 10 });
  });

  return {
    root,
    roots,
    work,
    configFile,
    options: { bin: STAND_IN, cwd: work, env } satisfies ManagedOpencodeOptions,

    /** An engine that ends with the test. `faults` are those of the stand-in. */
    async start({ faults = "", ...options }: ManagedOpencodeOptions & { faults?: string } = {}) {
      // Options given by a test replace the program and folder, but its variables are merged one
      // by one: they win over the shared ones and over STAND_IN_FAULTS, and the rest of the
      // environment stays.
      const server = await createManagedOpencodeServer({
        bin: STAND_IN,
        cwd: work,
        ...options,
        env: { ...env, STAND_IN_FAULTS: faults, ...options.env },
      });
      // Stored without its object, so `close` must not depend on `this`. A start that throws adds
      // nothing here.
      ends.push(server.close);
      return server;
    },

    /** A program that runs the given script. */
    async program(script: string): Promise<string> {
      // A random name lets one test write several programs, and the .mjs ending makes Node read
      // each as an ES module, so scripts use `import`.
      const file = join(root, `${randomUUID()}.mjs`);
      // The first line names the Node that runs the test, and the mode makes the file executable,
      // so its path alone can serve as `bin`.
      await writeFile(file, `#!${process.execPath}\n${script}`, { mode: 0o755 });
      return file;
    },
  };
}
