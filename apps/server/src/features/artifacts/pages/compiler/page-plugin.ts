// Resolves and loads every module of a page for the bundler, and decides what a page may import.
import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { OnResolveArgs, OnResolveResult, Plugin } from "esbuild-wasm";
import { cutIconIndex, ICON_SET } from "./icon-index.ts";
import { KIT_COMPONENT_PREFIX, KIT_NAME, readKit } from "./kit.ts";
import {
  fromBundlerPath,
  type Packages,
  packageOfFile,
  packageRoot,
  resolveFile,
  toBundlerPath,
} from "./packages.ts";

const D3 = "d3";
export const ALLOWED_ROOTS = [
  "react",
  "react-dom",
  "recharts",
  ICON_SET,
  "lodash",
  D3,
  "papaparse",
];

const PAGE = "brivane-page";
const GLOBALS = "brivane-globals";
export const PAGE_NAMESPACE = "page";
export const KIT_NAMESPACE = "kit";

/**
 * The globals that pages expect. A module of its own, so a page may also import React. The last React
 * with a build for a script tag still had `render`, so pages written for one may call it.
 */
const GLOBALS_MODULE = `import * as React from "react";
import * as ReactDOM from "react-dom";
import * as client from "react-dom/client";
const roots = new WeakMap();
function render(element, container) {
  if (!roots.has(container)) roots.set(container, client.createRoot(container));
  roots.get(container).render(element);
}
globalThis.React = React;
globalThis.ReactDOM = { render, ...ReactDOM, ...client };`;

/** Returns a function that makes the plugin for one page. */
export function createPagePlugins(packages: Packages) {
  const kit = new Map(Object.entries(readKit()));
  const kitParts = [...kit.keys()].flatMap((path) => path.split(KIT_COMPONENT_PREFIX)[1] ?? []);
  const kitText = [...kit.values()].join("\n");
  const resolveDir = toBundlerPath(packages.serverFolder);
  /** By folder and import path. The installed packages don't change while the app runs. */
  const resolved = new Map<string, OnResolveResult>();

  const isPartOfD3 = (path: string) =>
    Object.hasOwn(fieldsOf(packages.manifestOf(packages.folderOf(D3)).dependencies), path);

  function resolve({ path, namespace, resolveDir: importerDir }: OnResolveArgs): OnResolveResult {
    if (path === PAGE) return { path, namespace: PAGE_NAMESPACE };
    if (path === GLOBALS) return { path, namespace: "globals" };
    if (kit.has(path)) return { path, namespace: KIT_NAMESPACE };
    if (path === ICON_SET && namespace !== "file") return { path, namespace: "icons" };
    if (namespace !== PAGE_NAMESPACE || ALLOWED_ROOTS.includes(packageRoot(path))) {
      return resolveOnDisk(path, fromBundlerPath(importerDir));
    }
    if (isPartOfD3(path)) return resolveOnDisk(path, packages.folderOf(D3));
    const choice = path.startsWith(KIT_COMPONENT_PREFIX)
      ? `${KIT_NAME} has only ${kitParts.join(", ")}.`
      : `A page may import only ${ALLOWED_ROOTS.join(", ")} and ${KIT_NAME} (${KIT_COMPONENT_PREFIX}...).`;
    throw new Error(`"${path}" cannot be imported here. ${choice}`);
  }

  function resolveOnDisk(asked: string, from: string): OnResolveResult {
    const key = `${from}\0${asked}`;
    const known = resolved.get(key);
    if (known) return known;
    const path = toBundlerPath(
      /^[./]/.test(asked) ? resolveFile(asked, from) : packages.resolvePackage(asked, from),
    );
    // The bundler drops a package's unused files only when it is told that they have no effects.
    const folder = packageOfFile(path);
    const isPure = folder && packages.manifestOf(fromBundlerPath(folder)).sideEffects === false;
    const result = { path, sideEffects: !isPure };
    resolved.set(key, result);
    return result;
  }

  function loadIcons(code: string) {
    const index = packages.resolvePackage(ICON_SET, packages.serverFolder);
    const contents = cutIconIndex(readFileSync(index, "utf8"), `${code}\n${kitText}`);
    return { contents, resolveDir: toBundlerPath(dirname(index)) };
  }

  /** `kitSources` gets the text of each kit module that the page loads. */
  return (code: string, kitSources: string[]): Plugin => ({
    name: PAGE,
    setup(build) {
      const filter = /(?:)/;
      build.onResolve({ filter }, (args) => {
        try {
          return resolve(args);
        } catch (error) {
          // An error without a location of its own is reported at the line of the import.
          return { errors: [{ text: messageOf(error).split("\nRequire stack:")[0] }] };
        }
      });
      build.onLoad({ filter }, ({ path, namespace }) => {
        if (namespace === PAGE_NAMESPACE) return { contents: code, loader: "jsx", resolveDir };
        if (namespace === "globals") return { contents: GLOBALS_MODULE, resolveDir };
        if (namespace === "icons") return loadIcons(code);
        if (namespace !== KIT_NAMESPACE) return loadFile(fromBundlerPath(path));
        kitSources.push(kit.get(path) ?? "");
        return { contents: kit.get(path), loader: "tsx", resolveDir };
      });
    },
  });
}

const loadFile = (file: string) => ({
  contents: readFileSync(file),
  loader: file.endsWith(".json") ? ("json" as const) : ("js" as const),
  resolveDir: toBundlerPath(dirname(file)),
});
