// `npm start`: runs the app on its stand-ins until it quits.
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import type { Cloud } from "cloud-stand-in";
import type { Report } from "desktop-stand-in";
import { stop as endBundler } from "esbuild";
import { HELP, Problem, readOptions, type StartOptions } from "./options.ts";
import { signInMember } from "./sign-in.ts";
import { startStandIns } from "./stand-ins.ts";

try {
  const options = readOptions(process.argv.slice(2), process.env);
  if (options.help) console.log(HELP);
  else process.exitCode = await run(options);
} catch (error) {
  const sentence = error instanceof Problem ? error.message : memberCanMend(error)?.message;
  console.error(sentence ?? error);
  process.exitCode = 1;
}
// Idle connections would keep this one alive for a while.
process.exit();

/** Returns the app's exit code. */
async function run(options: StartOptions) {
  if (options.electron) return (await import("./on-electron.ts")).runOnElectron(options);
  const standIns = await startStandIns(options);
  /** Where a second start on this data folder reads which address shows the app. */
  const addressFile = join(options.data, "viewer-address");
  const app = standIns.launch();
  let isStopping = false;
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      isStopping = true;
      void app.stop();
    });
  }

  try {
    // An app that ends without a window says why through its exit code.
    const [report] = await Promise.all([app.loaded().catch(() => {}), standIns.pageBuilt]);
    // Idle, it would keep the memory of its largest build, over a gigabyte with --packaged.
    await endBundler();
    if (report && options["signed-in"]) await signInMember(report);
    if (report) {
      // It holds the viewer's token.
      await writeFile(addressFile, options.headless ? "" : report.viewer, { mode: 0o600 });
      announce(report, standIns.cloud, options);
    }
    const code = await app.exited;
    if (code !== 0) {
      console.error(await standIns.lastOutput());
      console.error(`The app ended with exit code ${code}. ${standIns.outputFile} tells more.`);
    } else if (!report && !isStopping) {
      console.log("The app is already running on this data folder, and has taken this start over.");
      const viewer = await readFile(addressFile, "utf8").catch(() => "");
      if (viewer) console.log(`Open ${viewer}`);
    }
    return code;
  } catch (error) {
    // What fails because everything is ending is no news.
    if (isStopping) return await app.exited;
    throw error;
  } finally {
    await app.stop();
    await standIns.stop();
  }
}

function announce(report: Report, { page }: Cloud, { headless, json }: StartOptions) {
  const { viewer, debugging, home, userData, pid } = report;
  const cloud = new URL(page).origin;
  if (!headless) console.log(`Open ${viewer}`);
  if (json) console.log(JSON.stringify({ debugging, cloud, home, userData, pid }));
  else console.log(`The app's home folder is ${home}. Ctrl-C here ends everything.`);
}
