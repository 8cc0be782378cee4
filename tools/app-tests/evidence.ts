// What a failed test leaves to look at.
import { copyFile, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { connectControl, type LaunchedApp } from "desktop-stand-in";

/** A page that hangs has no picture, and an app that has ended has no pages. */
const LIMIT_MS = 5000;

/**
 * Keeps what the app printed, and a picture and the text of every page on its screen. Returns the
 * folder, which stays.
 */
export async function keepEvidence(launched: LaunchedApp, outputFile: string) {
  const folder = await mkdtemp(join(tmpdir(), "failed-app-test-"));
  await copyFile(outputFile, join(folder, "app.log"));
  const pages = keepPages(launched, folder).catch(() => {});
  await firstOf(pages, { ms: LIMIT_MS });
  return folder;
}

async function keepPages(launched: LaunchedApp, folder: string) {
  const control = connectControl((await launched.loaded()).control);
  const pages = (await control.windows()).flatMap(({ id, layers }) =>
    layers.map(({ pageId }, above) => ({
      pageId,
      file: join(folder, above ? `window-${id}-view-${above}` : `window-${id}`),
    })),
  );
  await Promise.allSettled(
    pages.flatMap(({ pageId, file }) => [
      control.picture(pageId).then((png) => writeFile(`${file}.png`, png, "base64")),
      control
        .evaluate(pageId, "document.body.innerText")
        .then((text) => writeFile(`${file}.txt`, `${text}\n`)),
    ]),
  );
}
