import { mkdir, mkdtemp, realpath, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import { removeRetrying } from "../files/remove-entries.ts";

/** The real path of a new folder that holds the given files and is removed after the test. */
export async function temporaryFolder(t: TestContext, files: Record<string, string> = {}) {
  const folder = await realpath(await mkdtemp(join(tmpdir(), "ombrelay-test-")));
  t.after(() => removeRetrying(folder));
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  return folder;
}
