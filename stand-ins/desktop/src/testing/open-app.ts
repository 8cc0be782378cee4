// The example app, with a channel through which a test runs code in the main process.
import { runInThisContext } from "node:vm";
import electron from "electron";
import "../../example/main.ts";

electron.ipcMain.handle("run", (_event, source: string, args: unknown[]) =>
  runInThisContext(`(${source})`)(electron, ...args),
);
