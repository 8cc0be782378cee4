// An Office file as a set of named XML parts and the relationships between them.
import { posix } from "node:path";
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { firstXmlText, xmlStartTagAttributes } from "./xml.ts";
import { createXmlCheck, listZipEntries, readZipEntryData, type ZipLimits } from "./zip.ts";

export type OfficePackage = {
  /** The entries' names in the zip's order. */
  names: string[];
  has(name: string): boolean;
  /** The text of a part whose name ends in ".xml" or ".rels"; empty when there is none. */
  read(name: string): string;
};

export function openOfficePackage(bytes: Uint8Array, limits?: ZipLimits): OfficePackage {
  const zip = bufferOf(bytes);
  const entries = new Map(listZipEntries(zip).map((entry) => [entry.name, entry]));
  const checkXml = createXmlCheck(limits);
  let packedBytesRead = 0;
  return {
    names: [...entries.keys()],
    has: (name) => entries.has(name),
    read(name) {
      const entry = entries.get(name);
      if (!entry) return "";
      checkXml(entry);
      // Entries that share their data would have the same megabytes inflated a thousand times.
      if (packedBytesRead > 2 * zip.length) throw new Error("ZIP entries overlap.");
      packedBytesRead += entry.compressedSize;
      return readZipEntryData(zip, entry).toString("utf8");
    },
  };
}

export const titleOf = (file: OfficePackage): string | undefined =>
  firstXmlText(file.read("docProps/core.xml"), "title") || undefined;

/** Puts slide2 before slide10. */
export const compareEntryName = (a: string, b: string): number =>
  a.localeCompare(b, "en", { numeric: true, sensitivity: "base" });

/** Joins the segments into a path that never climbs above the zip's root. */
export function normalizedZipPath(...segments: string[]): string {
  const kept: string[] = [];
  for (const [segment] of segments.join("/").matchAll(/[^/]+/g)) {
    if (segment === "..") kept.pop();
    else if (segment !== ".") kept.push(segment);
  }
  return kept.join("/");
}

/** The targets inside the zip by relationship id; `basePath` is the folder of the owning part. */
export function relationshipTargets(xml: string, basePath: string): Map<string, string> {
  const targets = new Map<string, string>();
  for (const attributes of xmlStartTagAttributes(xml, "Relationship")) {
    const id = attributes.get("Id");
    const target = attributes.get("Target");
    if (!id || !target || attributes.get("TargetMode") === "External") continue;
    if (/^[a-z][a-z\d+.-]*:/i.test(target)) continue;
    targets.set(id, normalizedZipPath(target.startsWith("/") ? "" : basePath, target));
  }
  return targets;
}

/** The parts that a part's relationships name. The numbers in two parts' names need not agree. */
export function partsNamedBy(file: OfficePackage, part: string): string[] {
  const { dir, base } = posix.parse(part);
  const targets = relationshipTargets(file.read(posix.join(dir, "_rels", `${base}.rels`)), dir);
  return [...targets.values()].filter((path) => file.has(path));
}
