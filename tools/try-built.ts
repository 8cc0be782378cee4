// Starts what `npm run build` has made, once, until it answers, and has the server and the
// attached-files plugin each read a PDF.
import assert from "node:assert/strict";
import { setTimeout as after } from "node:timers/promises";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { fixture } from "../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { makeFolder, startShipped, TOKEN } from "./bench/processes.ts";

setTimeout(() => {
  throw new Error("What was built gave no answer within 30 seconds.");
}, 30_000).unref();
await using folder = await makeFolder();
await using server = await startShipped(folder.path, ["--approval", "auto"]);
console.log(`What was built answers after ${server.startMs.toFixed(0)} ms.`);

const pdf = fixture("lease.pdf");
const headers = { authorization: `Bearer ${TOKEN}` };
const inbox = `http://127.0.0.1:${server.port}/workspace/${workspaceIdForPath(folder.path)}/inbox`;
const body = new FormData();
body.append("file", new Blob([Buffer.from(pdf)]), "lease.pdf");
await fetch(inbox, { method: "POST", headers, body });
// On a busy machine the upload's own wait may end before the copy is there.
while (!(await (await fetch(inbox, { headers })).text()).includes('.txt"')) await after(100);
console.log("The server converts a PDF.");

const plugin = new URL("../dist/opencode-plugins/ombrelay-attached-files.js", import.meta.url);
const hooks = await (await import(plugin.href)).ombrelayAttachedFiles({ directory: folder.path });
const part = { type: "file", filename: "lease.pdf", url: `data:;base64,${pdf.toString("base64")}` };
const messages = [{ info: { role: "user" }, parts: [part] }];
await hooks["message.items"]({ sessionID: "chat" }, { messages });
assert.match(JSON.stringify(messages), /Text copy: /);
console.log("The attached-files plugin converts a PDF.");
