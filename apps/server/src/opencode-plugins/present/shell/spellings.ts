// Normalises a command before it is split into words: rewrites alternative spellings, and removes
// text that is never run.

/**
 * The command in the spellings that the parsers know, without Windows shells' escape characters.
 */
export function plainlyWritten(command: string, windows: boolean) {
  const plain = command
    .replace(/\$\(\s*pwd\s*\)|`\s*pwd\s*`|\/proc\/[^\s/]+\/cwd\b/g, "$PWD")
    .replace(/(\$\{\w+):?[-=][^{}]*\}/g, "$1}")
    .replace(/\$\{PWD%+\/\*\}|\$\(\s*dirname\s+"?\$PWD"?\s*\)/g, "$PWD/..")
    .replace(/\bfile:\/[^\s"'`]+/gi, pathOfAddress)
    // Other addresses name nothing on this computer.
    .replace(/:\/\/[^\s"'`$()]*/g, "");
  return windows ? plain.replace(/[\^`]/g, "") : plain;
}

function pathOfAddress(address: string) {
  try {
    return decodeURIComponent(new URL(address).pathname);
  } catch {
    return address;
  }
}

const HERE_DOCUMENT = /^<<-?\s*(['"\\]?)([\w.-]+)/;
const STORES_TEXT = /^\s*(?:cat|tee|git|gh)\s/;
const NOTES_TEXT = /-(?:[a-z]*m|-message|-body|-notes)[ =]"\$\($/;

/** The command without the here-documents that it only stores: a file's text isn't run. */
export function withoutStoredTexts(command: string): string {
  let end: string | undefined;
  let isFilledIn = false;
  const isCommand = (line: string) => {
    if (end === undefined) {
      const cut = line.indexOf("<<");
      const [before, behind] = [line.slice(0, cut), line.slice(cut)];
      const program = before.split(/[;&|(]/).at(-1) ?? "";
      const around = before.slice(0, before.length - program.length);
      const [, quote, name] = (cut > 0 && HERE_DOCUMENT.exec(behind)) || [];
      const isStored = STORES_TEXT.test(program) && !behind.includes("|");
      if (isStored && (!/['"]/.test(around) || NOTES_TEXT.test(around))) end = name;
      isFilledIn = !quote;
      return true;
    }
    if (line.trim() === end) end = undefined;
    // The shell runs command substitutions in an unquoted here-document.
    return isFilledIn && /\$\(|`/.test(line);
  };
  return command.includes("<<") ? command.split("\n").filter(isCommand).join("\n") : command;
}
