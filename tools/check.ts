// Format, lint, types and import directions of the whole repository; "--write" fixes what can be fixed.
import { spawnSync } from "node:child_process";
import { join } from "node:path";

const root = join(import.meta.dirname, "..");
const write = process.argv.includes("--write");

// Biome would colour a log file too, letter by letter.
const colours = process.stdout.isTTY ? [] : ["--colors=off"];

const failed = [
  ["biome", [...(write ? ["check", "--write"] : ["ci"]), ...colours, "."]],
  ["tsc", ["--noEmit"]],
  ["tsc", ["--noEmit", "-p", "apps/server/src/features/diagnostic-page/browser"]],
  ["tsc", ["--noEmit", "-p", "apps/server/src/features/artifacts/pages/kit"]],
  ["tsc", ["--noEmit", "-p", "stand-ins/page/src"]],
  ["tsc", ["--noEmit", "-p", "stand-ins/desktop/src/in-page"]],
  ["node", ["--test", "--test-reporter=dot", "tools/import-directions.test.ts"]],
].filter(([program, args]) => {
  const path = program === "node" ? program : join(root, "node_modules", ".bin", program as string);
  const run = spawnSync(path, args as string[], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  return run.status !== 0;
});
if (failed.length === 0) console.log("Format, lint, types and import directions are fine.");
process.exit(failed.length > 0 ? 1 : 0);
