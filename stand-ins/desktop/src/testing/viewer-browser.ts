// A real browser in which a test or the bench opens the viewer.
import { chromium } from "playwright-core";
import { findChromium } from "../chromium/find.ts";

export async function launchViewerBrowser() {
  const { path, environment } = await findChromium();
  return chromium.launch({ executablePath: path, env: { ...process.env, ...environment } });
}
