// The least that shows the app's page: a window, with no bridge script and no server.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { app, BrowserWindow } from "electron";

const page = pathToFileURL(join(process.resourcesPath, "app-dist", "index.html"));
app.whenReady().then(() => new BrowserWindow({ width: 1180, height: 820 }).loadURL(page.href));
