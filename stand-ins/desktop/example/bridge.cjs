/**
 * Gives the page an object named example, through which it reaches the main process without
 * holding ipcRenderer itself.
 */
const { contextBridge, ipcRenderer, webUtils } = require("electron");

contextBridge.exposeInMainWorld("example", {
  greeting: ipcRenderer.sendSync("greeting"),
  invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
  shout: (text) => ipcRenderer.send("shout", text),
  pathOf: (file) => webUtils.getPathForFile(file),
  onNews(callback) {
    // The returned function needs this same reference to unsubscribe.
    const listener = (_event, text) => callback(text);
    ipcRenderer.on("news", listener);
    return () => ipcRenderer.removeListener("news", listener);
  },
});
