import { app } from "electron";
import { createLogFile } from "../log/log-file.ts";
import type { Launch } from "./launch.ts";

/** From here on, whatever the console prints is in the main log too. */
export function openMainLog({ roots, version, platform }: Launch) {
  const { logsDir } = roots.desktop;
  if (logsDir) app.setAppLogsPath(logsDir);
  const mainLog = createLogFile({ dir: logsDir ?? app.getPath("logs") });
  mainLog.teeConsole();
  mainLog.write("INFO", `start-up: version ${version} on ${platform} ${process.arch}`);
  return mainLog;
}
