/*
 * Checks on a real temporary folder that `cacheFolder` uses the shared place while it is writable,
 * and another one once it is closed.
 */
import assert from "node:assert/strict";
import { access, chmod, constants, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { cacheFolder } from "./development-cache.ts";

const mayWriteAnywhere = process.getuid?.() === 0 && "no folder is closed to root";

test("whoever may not write beside the installed modules gets a folder of their own", {
  skip: mayWriteAnywhere,
}, async (t) => {
  const modules = await mkdtemp(join(tmpdir(), "modules-"));
  t.after(async () => {
    // Removing the folder inside needs write permission on its parent.
    await chmod(modules, 0o700);
    await rm(modules, { recursive: true });
  });
  assert.equal(cacheFolder("browser", modules), join(modules, "browser"));

  // The next call asks for a new name, since `browser` exists by now and is still writable itself.
  await chmod(modules, 0o500);
  const own = cacheFolder("pages", modules);
  assert.ok(!own.startsWith(modules));
  await access(own, constants.W_OK);
});
