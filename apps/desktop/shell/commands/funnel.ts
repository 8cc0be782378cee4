// Only an error's message crosses to the page, so a failed command's causes and code go into it.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { causeChainOf, fieldOf } from "@ombrelay/foundation/values/errors";

const MAX_MESSAGE_LENGTH = 2000;

/** The page finds the code by its "[code:" marker, and takes the marker out before showing the text. */
export function toPageError(failure: unknown): Error {
  const chain = causeChainOf(failure);
  const code = chain.map((link) => textField(link, "code")).find(Boolean);
  const message = explainFailure(failure, chainMessageOf(chain));
  if (!code) return new Error(message, { cause: failure });
  return Object.assign(new Error(`[code:${code}] ${message}`, { cause: failure }), { code });
}

function chainMessageOf(chain: unknown[]): string {
  const texts = chain.map((link, place) => textOf(link, place === 0).trim()).filter(Boolean);
  const message = [...new Set(texts)].join(": ") || "Unknown desktop command error";
  if (message.length <= MAX_MESSAGE_LENGTH) return message;
  return `${message.slice(0, MAX_MESSAGE_LENGTH - 3)}...`;
}

function textOf(link: unknown, isFirst: boolean): string {
  const message = textField(link, "message").trim();
  const name = textField(link, "name");
  if (message) {
    const addsName = isFirst && name && name !== "Error" && !message.startsWith(`${name}:`);
    return addsName ? `${name}: ${message}` : message;
  }
  // The text form of an error with a blank message would end in a bare colon.
  if (link instanceof Error && name) return name;
  try {
    return String(link);
  } catch {
    return "Unknown error";
  }
}

function textField(link: unknown, name: string): string {
  const value = fieldOf(link, name);
  return typeof value === "string" ? value : "";
}
