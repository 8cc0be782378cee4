// The start-up settings for the cloud connection. A development build keeps them in a file, which is
// read at every call. A packaged build never reads or writes it and has its built-in defaults.
import { existsSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { ensurePrivateFile } from "@ombrelay/foundation/files/private-files";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import type {
  BootstrapDebugView,
  DesktopBootstrap,
  DesktopBootstrapConfig,
} from "@ombrelay/types/desktop/bootstrap";
import {
  assertNotRetiredDesktopBootstrapConfig,
  assertPackagedDesktopBootstrapConfig,
  normalizeDesktopBootstrapConfig,
} from "./bootstrap-form.ts";
import { writePrivateJson } from "./json-file.ts";

export type BootstrapSettingsNeeds = {
  app: { isPackaged: boolean };
  roots: Roots;
  defaultVantorBaseUrl: string;
  defaultRequireSignin: boolean;
  /** Sign-in is required whatever the settings say. */
  forceRequireSignin: boolean;
};

export function createBootstrapSettings(needs: BootstrapSettingsNeeds) {
  const { app, roots, defaultVantorBaseUrl, defaultRequireSignin, forceRequireSignin } = needs;
  const path = roots.bootstrap.file;
  const writes = createJobQueue();

  function read(onFailure?: (error: unknown) => void): DesktopBootstrap {
    try {
      if (!app.isPackaged) {
        const parsed = jsonIn(readFileSync(path, "utf8"));
        // Not the parser's own message, which quotes the file and so may quote a claim link.
        if (parsed === undefined) throw new Error("The file is not valid JSON.");
        const settings = normalizeDesktopBootstrapConfig(parsed, forceRequireSignin);
        assertNotRetiredDesktopBootstrapConfig(settings);
        return { ...settings, fromFile: true };
      }
    } catch (error) {
      onFailure?.(error);
    }
    return { baseUrl: defaultVantorBaseUrl, requireSignin: defaultRequireSignin, fromFile: false };
  }

  return {
    readDesktopBootstrapConfigSync: () => read(),

    async getDesktopBootstrapConfig(): Promise<DesktopBootstrap> {
      // It can hold tokens, and an older version may have left it readable by others.
      if (!app.isPackaged) await ensurePrivateFile(path);
      return read((failure) => {
        const error = messageOf(failure);
        console.warn("[desktop-bootstrap] falling back to defaults", { path, error });
      });
    },

    async debugDesktopBootstrapConfig(): Promise<BootstrapDebugView> {
      const nothing = { exists: false, raw: null, parsed: null, normalized: null, error: null };
      if (app.isPackaged) return { path: null, ...nothing };
      const view: BootstrapDebugView = {
        path,
        home: roots.home,
        envHome: process.env.HOME ?? null,
        envOverride: process.env.OMBRELAY_DESKTOP_BOOTSTRAP_PATH ?? null,
        ...nothing,
        exists: existsSync(path),
      };
      try {
        view.raw = readFileSync(path, "utf8");
        view.parsed = JSON.parse(view.raw);
        view.normalized = normalizeDesktopBootstrapConfig(view.parsed, forceRequireSignin);
      } catch (error) {
        view.error = messageOf(error);
      }
      return view;
    },

    async setDesktopBootstrapConfig(input: object): Promise<DesktopBootstrapConfig> {
      const stamped = { ...input, writtenAt: new Date().toISOString() };
      const settings = normalizeDesktopBootstrapConfig(stamped, forceRequireSignin);
      if (app.isPackaged) assertPackagedDesktopBootstrapConfig(settings);
      else await writes.run(() => writePrivateJson(path, settings));
      return settings;
    },

    clearDesktopBootstrapConfig: (): Promise<void> => writes.run(() => rm(path, { force: true })),
  };
}
