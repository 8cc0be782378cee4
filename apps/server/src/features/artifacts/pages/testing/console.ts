// The stand-in console in a real browser, for tests of published pages.
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { startCloud } from "cloud-stand-in";
import { findChromium } from "desktop-stand-in";
import { chromium } from "playwright-core";
import { preparePageOffThread } from "../compile-host.ts";
import type { PageFile } from "../page-source.ts";

/** The entry page needs no path. */
type Source = { kind: PageFile["kind"]; text: string; path?: string };

export async function openConsole(after: (close: () => Promise<unknown>) => void) {
  const cloud = await startCloud();
  const { path: executablePath, environment } = await findChromium();
  const browser = await chromium.launch({
    executablePath,
    env: { ...process.env, ...environment },
  });
  after(() => Promise.all([browser.close(), cloud.stop()]));

  /** Publishes a folder whose first file is its entry page, and returns the link. */
  async function publish(...sources: Source[]): Promise<string> {
    const written = sources.map(({ kind, text }) => ({ kind, bytes: Buffer.from(text) }));
    const prepared = await preparePageOffThread({ files: written });
    assert.ok("changed" in prepared, JSON.stringify(prepared));
    const files = sources.map(({ kind, text, path = "index.html" }, at) => ({
      path,
      contentType: kind === "css" ? "text/css" : "text/html",
      contentBase64: Buffer.from(prepared.changed.get(at) ?? text).toString("base64"),
    }));
    const pathKey = randomBytes(32).toString("hex");
    const response = await fetch(`${cloud.platform}/v1/artifacts`, {
      method: "POST",
      headers: {
        authorization: `Bearer ${cloud.accessToken}`,
        "x-ombrelay-org-id": cloud.organizationId,
      },
      body: JSON.stringify({ pathKey, title: "A page", entry: "index.html", files }),
    });
    return ((await response.json()) as { link: string }).link;
  }

  /** Follows the link in a new browser profile, and signs in. */
  async function visit(link: string, member = "Ada Lind") {
    const page = await browser.newPage();
    const problems: string[] = [];
    page.on("pageerror", (error) => problems.push(error.message));
    page.on(
      "console",
      (message) =>
        message.type() === "error" && problems.push(`${message.text()} ${message.location().url}`),
    );
    await page.goto(link);
    await page.getByText(`${member} in Example Works`).click();
    const frame = page.frameLocator("iframe");
    const shows = (text: string) => frame.getByText(text, { exact: true }).first().waitFor();
    /** Runs the body of an async function in the published page, once it has loaded. */
    async function run(code: string) {
      await page.waitForURL(link);
      return page.frames()[1]?.evaluate(`(async () => { ${code} })()`);
    }
    return { page, frame, shows, run, problems };
  }

  return { publish, visit };
}
