// Why a print wasn't made, and why an address was left out of one that was.
import { MIB } from "@ombrelay/foundation/values/amounts";
import { cutAt } from "@ombrelay/foundation/values/cut";
import type { PrintLimits } from "./limits.ts";

/** Its message is one sentence for the agent. Nothing of a refused print is kept. */
export class PrintRefusal extends Error {}

const seconds = (ms: number) => `${Math.round(ms / 1000)} seconds`;
const megabytes = (bytes: number) => `${Math.round(bytes / MIB)} MB`;
const FRESH_WINDOW = "The next print starts again with a fresh window.";

export const SENTENCES = {
  stopped: "The print was stopped because the member pressed Stop. Nothing was made.",
  notLoaded: (reason: string) => `The HTML could not be loaded for printing (${reason}).`,
  slowCopy: ({ copyMs }: PrintLimits) =>
    `The folder of the HTML file could not be read in ${seconds(copyMs)}, so it was not printed. Its drive may not be answering.`,
  slowLoad: ({ loadMs }: PrintLimits) =>
    `The HTML did not finish loading in ${seconds(loadMs)}, so it was not printed. It may be too large or too complex. ${FRESH_WINDOW}`,
  slowPrint: ({ printMs }: PrintLimits) =>
    `Printing did not finish in ${seconds(printMs)}, so no PDF was made. The HTML may be too large or too complex. ${FRESH_WINDOW}`,
  largePdf: ({ maxPdfBytes }: PrintLimits) =>
    `The PDF would be larger than ${megabytes(maxPdfBytes)}, so it was not made. Make the document smaller.`,
  largeFolder: ({ maxFiles, maxBytes }: PrintLimits) =>
    `The folder of the HTML file holds more than ${maxFiles} files or ${megabytes(maxBytes)}, so it was not printed. Put the HTML and the images and styles it uses in a folder of their own, and create again.`,
};

export const REASONS = {
  outside: "only the document's own folder can be loaded",
  invalid: "not a valid address",
  missing: "not found in the document's folder",
  format: "a printed page doesn't show this format; name a JPEG or PNG picture in its place",
  policy: "blocked by the document's content security policy",
  navigation: "navigating away from the document was refused",
  newWindow: "opening a new window was refused",
};

const MAX_LISTED_CHARS = 300;

export type RefusedAddresses = ReturnType<typeof createRefusedAddresses>;

/** Lists each address once, with its first reason. */
export function createRefusedAddresses() {
  const reasons = new Map<string, string>();
  return {
    add(address: string, reason: keyof typeof REASONS) {
      const isLong = address.length > MAX_LISTED_CHARS;
      const url = isLong ? `${cutAt(address, MAX_LISTED_CHARS)}...` : address;
      if (!reasons.has(url)) reasons.set(url, REASONS[reason]);
    },
    list: () => [...reasons].map(([url, why]) => ({ url, why })),
  };
}

/** A load that the policy blocks never reaches the request filter; only the console tells of it. */
export function blockedAddressIn(consoleMessage: string): string | undefined {
  // Each pattern has one place to begin: the document chooses much of the text, and a search from
  // every place in it could take minutes.
  const byPolicy = /^(?:Loading|Framing|Refused to \w+)[^'"]*(['"])(.+?)\1/is;
  const localFile = /^Not allowed to load local resource:\s*(\S+)/i;
  const isPolicy = /Content Security Policy/i.test(consoleMessage);
  return (isPolicy && byPolicy.exec(consoleMessage)?.[2]) || localFile.exec(consoleMessage)?.[1];
}
