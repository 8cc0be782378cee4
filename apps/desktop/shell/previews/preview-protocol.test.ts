/*
 * Registers pages through the bridge's channels as a window would, then asks for addresses through
 * `answer` and compares the statuses. Each test gets its own protocol over a temporary folder that
 * serves as both library and SDK folder. The sender ids 1 and 2 play two windows, since ownership
 * of a preview goes by that id.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createPreviewProtocol, MAX_PREVIEW_BYTES } from "./preview-protocol.ts";

async function setUp(t: TestContext) {
  const folder = await temporaryFolder(t);
  await mkdir(join(folder, "v1"));
  // The second entry points out of the version's folder, at a file that exists, so its 404 comes
  // from the path check.
  const manifest = JSON.stringify({ files: [{ file: "chart.js" }, { file: "../v2.js" }] });
  for (const name of [
    "v1/manifest.json",
    "v1/chart.js",
    "v1/unlisted.js",
    "v1/LICENSES.txt",
    "v2.js",
  ]) {
    await writeFile(join(folder, name), manifest);
  }
  const previews = createPreviewProtocol(async () => ({ libraryDir: folder, sdkDir: folder }));
  const register = (id: number, content: unknown) =>
    previews.channels["ombrelay:preview:register"]({ sender: { id } }, content) as string;
  const statusOf = async (url: string) => (await previews.answer({ url })).status;
  return { previews, register, statusOf };
}

test("a preview is served with the SDK until its own window lets it go", async (t) => {
  const { previews, register, statusOf } = await setUp(t);
  const [first, second, others] = [register(1, "<p>"), register(1, "<p>"), register(2, "<p>")];
  const page = await previews.answer({ url: `${first}deep/path?x` });
  assert.equal(await page.text(), '<script src="/a/sdk/v2.js"></script><p>');

  const statuses = () => Promise.all([first, second, others].map(statusOf));
  // Window 1 tries to revoke its own preview and window 2's; only its own goes.
  for (const url of [first, others]) {
    previews.channels["ombrelay:preview:revoke"]({ sender: { id: 1 } }, new URL(url).host);
  }
  assert.deepEqual(await statuses(), [404, 200, 200]);
  previews.revokeForWebContents(1);
  assert.deepEqual(await statuses(), [404, 404, 200]);
  assert.equal(register(1, 5), null);
  // The limit counts bytes: "é" takes two in UTF-8, so this is two bytes too many at about half
  // the limit's length.
  assert.equal(register(1, "é".repeat(MAX_PREVIEW_BYTES / 2 + 1)), null);
});

test("only the library's listed files and the SDK are served, and only to a preview", async (t) => {
  const { register, statusOf } = await setUp(t);
  const address = register(1, "");
  for (const [path, status] of Object.entries({
    "a/lib/v1/chart.js": 200,
    "a/lib/v1/index.json": 200,
    "a/sdk/v2.js": 200,
    "a/lib/v1/unlisted.js": 404,
    "a/lib/v1/manifest.json": 404,
    "a/lib/v1/../v2.js": 404,
    "a/sdk/v1/chart.js": 404,
  })) {
    assert.equal(await statusOf(address + path), status, path);
  }
  // The script exists, but the host is looked up first, and no preview has this one.
  assert.equal(await statusOf("qj-preview://nobody/a/sdk/v2.js"), 404);
});
