// Starts what `npm run build` has made, once, until it answers. The server and the attached-files
// plugin each read a PDF, and the server compiles a page.
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { cp, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as after } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { createPdfReader } from "../../apps/server/src/agent/attachment-extractors/pdf/pdf-reader.ts";
import {
  asActualText,
  inJapanese,
  makePdf,
} from "../../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { createCompileHost } from "../../apps/server/src/features/artifacts/pages/compile-host.ts";
import { readKit } from "../../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import { ALLOWED_ROOTS } from "../../apps/server/src/features/artifacts/pages/compiler/page-plugin.ts";
import { makeFolder, startShipped, TOKEN } from "../bench/processes.ts";
import { ROOT } from "../start/places.ts";

setTimeout(() => {
  throw new Error("What was built gave no answer within two minutes.");
}, 120_000).unref();
await using folder = await makeFolder();
await using server = await startShipped(folder.path, ["--approval", "auto"]);
console.log(`What was built answers after ${server.startMs.toFixed(0)} ms.`);

// Without the maps of Asian fonts, these would count as scans and get no copy.
const pdf = makePdf([inJapanese("請求書")]);
const otherPdf = makePdf([inJapanese("領収書")]);
const headers = { authorization: `Bearer ${TOKEN}` };
const inbox = `http://127.0.0.1:${server.port}/workspace/${workspaceIdForPath(folder.path)}/inbox`;
const body = new FormData();
body.append("file", new Blob([Buffer.from(pdf)]), "invoice.pdf");
await fetch(inbox, { method: "POST", headers, body });
// On a busy machine the upload's own wait may end before the copy is there.
while (!(await (await fetch(inbox, { headers })).text()).includes('.txt"')) await after(100);
console.log("The server converts a PDF.");

const plugin = new URL("../../dist/opencode-plugins/ombrelay-attached-files.js", import.meta.url);
const hooks = await (await import(plugin.href)).ombrelayAttachedFiles({ directory: folder.path });
const part = {
  type: "file",
  filename: "receipt.pdf",
  url: `data:;base64,${otherPdf.toString("base64")}`,
};
const messages = [{ info: { role: "user" }, parts: [part] }];
await hooks["message.items"]({ sessionID: "chat" }, { messages });
assert.match(JSON.stringify(messages), /Text copy: /);
console.log("The attached-files plugin converts a PDF.");

// Without its libraries' files beside it, a worker would leave such text out.
const dist = join(ROOT, "dist");
for (const file of globSync("**/pdf-worker.mjs", { cwd: dist })) {
  const { extractPdfText } = createPdfReader({ workerFile: pathToFileURL(join(dist, file)) });
  const { text } = await extractPdfText(makePdf([inJapanese("請求書") + asActualText("120")]));
  assert.match(text, /請求書120/, file);
}
console.log("Every PDF worker reads Asian fonts and web fonts.");

const path = join(folder.path, "page.jsx");
await writeFile(path, 'export default () => <p className="p-4" />;');
const preview = `http://127.0.0.1:${server.port}/app/artifacts/preview?${new URLSearchParams({ path })}`;
assert.match(await (await fetch(preview, { headers })).text(), /\.p-4\{/);
console.log("The server compiles a page.");

// In a copy: from inside the repository, the worker would also find packages that weren't shipped.
const worker = "page-compile-worker.mjs";
for (const name of [worker, "node_modules"]) {
  await cp(new URL(`../../dist/${name}`, import.meta.url), join(folder.path, name), {
    recursive: true,
  });
}
const compiler = createCompileHost({ workerFile: pathToFileURL(join(folder.path, worker)) });
const imports = [...ALLOWED_ROOTS, ...Object.keys(readKit())].map(
  (name) => `import {} from "${name}";`,
);
const bytes = Buffer.from(`${imports.join("")} export default () => <p />;`);
const prepared = await compiler.preparePageOffThread({ files: [{ kind: "jsx", bytes }] });
assert.ok("changed" in prepared, JSON.stringify(prepared));
console.log("The shipped packages hold every library and all that the kit needs.");
