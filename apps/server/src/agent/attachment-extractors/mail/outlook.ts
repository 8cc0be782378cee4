// An Outlook message file (.msg) as its headers, its attachments' names and its text.
import { isUtf8 } from "node:buffer";
import { type CompoundFile, openCompoundFile, STORAGE } from "./compound-file.ts";
import { htmlText } from "./html-text.ts";
import { clean, cutBody, headerLine, listed, type MailText, tidy } from "./mail-text.ts";
import {
  ansiDecoder,
  type PropertyReader,
  PT_LONG,
  PT_SYSTIME,
  propertiesOf,
} from "./outlook-properties.ts";

export const MAX_OUTLOOK_BODY_CHARS = 24_000;

// Property ids of [MS-OXPROPS]. Of a list, the first that has a usable value counts.
const CODEPAGE = 0x3ffd;
/** Of the HTML body, which is kept as it was sent. */
const INTERNET_CODEPAGE = 0x3fde;
const SUBJECT = [0x0037];
const SENDER = { name: [0x0c1a, 0x0042], address: [0x5d01, 0x0c1f, 0x0065] };
const RECIPIENT = { name: [0x3001], address: [0x39fe, 0x3003] };
const RECIPIENT_TYPE = 0x0c15;
const TO = { type: 1, displayLine: [0x0e04] };
const CC = { type: 2, displayLine: [0x0e03] };
const SUBMIT_TIME = 0x0039;
const DELIVERY_TIME = 0x0e06;
const PLAIN_BODY = 0x1000;
const HTML_BODY = 0x1013;
const RTF_BODY = 0x1009;
const ATTACHMENT_NAME = [0x3707, 0x3704, 0x3001];

const MESSAGE_HEADER_BYTES = 32;
const CHILD_HEADER_BYTES = 8;
/** From 1601, where a FILETIME counts from, to 1970. */
const FILETIME_EPOCH_MS = 11_644_473_600_000;

export function readOutlookMessage(
  bytes: Uint8Array,
  maxBodyChars = MAX_OUTLOOK_BODY_CHARS,
): MailText {
  const file = openCompoundFile(bytes);
  const codepage = propertiesOf(file, file.root, MESSAGE_HEADER_BYTES)
    .fixed(CODEPAGE, PT_LONG)
    ?.readUInt32LE();
  const message = propertiesOf(file, file.root, MESSAGE_HEADER_BYTES, codepage);
  const recipients = numbered(file, "__recip_version1.0_#", codepage);
  const attachments = numbered(file, "__attach_version1.0_#", codepage);
  // Some programs leave the plain text empty and say everything in HTML.
  const body = tidy(message.string(PLAIN_BODY) ?? "") || tidy(htmlBodyText(message));
  return {
    subject: linesOf(message, SUBJECT).next().value,
    from: person(message, SENDER),
    to: recipientLine(message, recipients, TO),
    cc: recipientLine(message, recipients, CC),
    date:
      filetimeIso(message.fixed(SUBMIT_TIME, PT_SYSTIME)) ??
      filetimeIso(message.fixed(DELIVERY_TIME, PT_SYSTIME)),
    attachments: listed(
      attachments.map((each) => linesOf(each, ATTACHMENT_NAME).next().value ?? "attachment"),
    ),
    ...cutBody(body, maxBodyChars),
    textOnlyFormatted: body === "" && Boolean(message.binary(RTF_BODY)?.length),
  };
}

/** The message's recipients or attachments, in the order of the numbers that end their names. */
const numbered = (file: CompoundFile, prefix: string, codepage?: number): PropertyReader[] =>
  [...file.children(file.root)]
    .filter(([name, entry]) => entry.type === STORAGE && name.startsWith(prefix))
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([, storage]) => propertiesOf(file, storage, CHILD_HEADER_BYTES, codepage));

function htmlBodyText(message: PropertyReader): string {
  const text = message.string(HTML_BODY);
  const bytes = message.binary(HTML_BODY);
  if (text !== undefined || !bytes) return htmlText(text ?? "");
  const codepage = message.fixed(INTERNET_CODEPAGE, PT_LONG)?.readUInt32LE();
  return htmlText(isUtf8(bytes) ? bytes.toString("utf8") : ansiDecoder(codepage)(bytes));
}

/** The texts that these properties have, each as one line, read only as far as they are asked for. */
function* linesOf(properties: PropertyReader, ids: number[]): Generator<string, undefined> {
  for (const id of ids) {
    const text = headerLine(clean(properties.string(id) ?? ""));
    if (text) yield text;
  }
}

function person(properties: PropertyReader, ids: typeof SENDER): string | undefined {
  const name = linesOf(properties, ids.name).next().value;
  // An Exchange address, which begins with "/", names no mailbox that anyone can write to.
  const address = linesOf(properties, ids.address).find(
    (text) => text.includes("@") && !text.startsWith("/"),
  );
  return name && address && name !== address ? `${name} <${address}>` : (name ?? address);
}

function recipientLine(message: PropertyReader, recipients: PropertyReader[], line: typeof TO) {
  const people = recipients
    .filter((recipient) => recipient.fixed(RECIPIENT_TYPE, PT_LONG)?.readUInt32LE() === line.type)
    .flatMap((recipient) => person(recipient, RECIPIENT) ?? []);
  if (people.length > 0) return listed(people);
  return listed(linesOf(message, line.displayLine).next().value?.split("; ") ?? []);
}

function filetimeIso(value: Buffer | undefined): string | undefined {
  if (!value) return undefined;
  const ms = Number(value.readBigUInt64LE() / 10_000n) - FILETIME_EPOCH_MS;
  return ms > 0 ? new Date(ms).toISOString() : undefined;
}
