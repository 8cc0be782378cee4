// A small app written from the runtime's typings alone. The tests and the bench run it.
import { join } from "node:path";
import { app, BrowserWindow, dialog, ipcMain, Menu, WebContentsView } from "electron";

const here = (name: string) => join(import.meta.dirname, name);

if (!app.requestSingleInstanceLock()) app.quit();

ipcMain.on("greeting", (event) => (event.returnValue = `Hello from ${app.getName()}`));
ipcMain.on("shout", (event, text: string) => event.sender.send("news", text.toUpperCase()));
ipcMain.handle("echo", (_event, value) => value);

async function openWindow() {
  const preload = here("bridge.cjs");
  const window = new BrowserWindow({ width: 900, height: 640, webPreferences: { preload } });
  const view = new WebContentsView({ webPreferences: { partition: "guest" } });
  window.contentView.addChildView(view);
  view.setBounds({ x: 520, y: 24, width: 340, height: 160 });
  await view.webContents.loadFile(here("guest.html"));
  // Last, since whoever waits for a loaded window may then end the app at once.
  await window.loadFile(here("index.html"));
}

async function askAboutTea() {
  const window = BrowserWindow.getFocusedWindow()!;
  const buttons = ["Yes, please", "Cancel"];
  const { response } = await dialog.showMessageBox(window, { message: "Some tea?", buttons });
  window.webContents.send("news", buttons[response]);
}

void app.whenReady().then(() => {
  const newWindow = { label: "New Window", accelerator: "CmdOrCtrl+Shift+N", click: openWindow };
  const submenu = [newWindow, { label: "Tea...", click: askAboutTea }, { role: "quit" } as const];
  Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: "File", submenu }]));
  return openWindow();
});
