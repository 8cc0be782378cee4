// Root's part of `.ci/run`: runs it as an ordinary user. No file is closed to root, so the tests would
// miss what most people meet. The checkout may be closed to that user, who therefore gets a copy.
import { execFileSync, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { constants } from "node:os";
import { delimiter, join } from "node:path";

const CHECKOUT = join(import.meta.dirname, "..");
const NOT_COPIED = [".git", ".data", "dist"];
/** Settings of root's that may name folders closed to others. */
const NOT_INHERITED = /^(XDG_.*|npm_config_(cache|userconfig))$/i;

// The folder that TMPDIR names may be closed to others too.
const place = mkdtempSync("/tmp/ci-");
process.exitCode = await run(asNobody());
try {
  rmSync(place, { recursive: true, force: true, maxRetries: 10 });
} catch (error) {
  console.log(`The copy of the checkout stays: ${(error as Error).message}`);
}

/** Nearly every system has the user "nobody", who owns no files. */
function asNobody(): SpawnOptions | undefined {
  const [copy, home, temporary] = ["checkout", "home", "tmp"].map((name) => join(place, name));
  try {
    const [uid, gid] = ["-u", "-g"].map((id) => Number(execFileSync("id", [id, "nobody"])));
    // In a container that knows no other users, this fails before anything is copied.
    chownSync(place, uid!, gid!);
    for (const folder of [copy, home, temporary]) mkdirSync(folder!);
    const entries = readdirSync(CHECKOUT).filter((name) => !NOT_COPIED.includes(name));
    execFileSync("cp", ["-RP", ...entries, copy!], { cwd: CHECKOUT });
    execFileSync("chown", ["-Rh", `${uid}:${gid}`, place]);
    const inherited = Object.entries(process.env).filter(([name]) => !NOT_INHERITED.test(name));
    // `run.mjs` has put the checkout's own Node into it.
    const path = process.env["PATH"]?.split(delimiter).filter((one) => !one.startsWith(CHECKOUT));
    const own = { PATH: path?.join(delimiter), HOME: home, TMPDIR: temporary, USER: "nobody" };
    const options = { cwd: copy, uid, gid, env: { ...Object.fromEntries(inherited), ...own } };
    // Whether this user can start npm, Node and what is in the copy.
    execFileSync("npm", ["test", "--", "--version"], options);
    return options;
  } catch (error) {
    console.log(`The tests run as root, since no ordinary user can: ${(error as Error).message}`);
    return undefined;
  }
}

async function run(options: SpawnOptions = { cwd: CHECKOUT }) {
  // In a process group of its own, which a signal ends as a whole.
  const own: SpawnOptions = { detached: true, stdio: ["ignore", "inherit", "inherit"] };
  const child = spawn("bash", [".ci/run", "--as-is"], { ...options, ...own });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => process.kill(-child.pid!, signal));
  }
  const [code, signal] = await once(child, "exit");
  return code ?? 128 + constants.signals[signal as NodeJS.Signals];
}
