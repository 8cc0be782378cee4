import { join } from "node:path";
import { app } from "electron";
import { createLogFile } from "../log/log-file.ts";
import type { Launch } from "./launch.ts";

/** From here on, whatever the console prints is in the main log too. */
export function openMainLog({ roots, version, platform }: Launch) {
  const { logsDir } = roots.desktop;
  if (logsDir) app.setAppLogsPath(logsDir);
  const mainLog = createLogFile({ dir: logsDir ?? systemLogsFolder(roots) });
  mainLog.teeConsole();
  mainLog.write("INFO", `start-up: version ${version} on ${platform} ${process.arch}`);
  return mainLog;
}

/** The runtime throws when the system's folder for the app's logs can't be made. */
function systemLogsFolder({ userData }: Launch["roots"]): string {
  try {
    return app.getPath("logs");
  } catch {
    return join(userData, "logs");
  }
}
