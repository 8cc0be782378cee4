// The keys that the agent may press by name, and those that type a text.

type Key = {
  windowsVirtualKeyCode: number;
  /** What the page reads as `event.key` and `event.code`, where that isn't the key's name. */
  key?: string;
  code?: string;
  /** What the key types. A form takes the carriage return as its submit. */
  text?: string;
};

/** Those of a US keyboard, with what each types alone and with Shift. */
const TYPING_KEYS: [types: string, code: string, windowsVirtualKeyCode: number][] = [
  [" ", "Space", 32],
  [";:", "Semicolon", 186],
  ["=+", "Equal", 187],
  [",<", "Comma", 188],
  ["-_", "Minus", 189],
  [".>", "Period", 190],
  ["/?", "Slash", 191],
  ["`~", "Backquote", 192],
  ["[{", "BracketLeft", 219],
  ["\\|", "Backslash", 220],
  ["]}", "BracketRight", 221],
  ["'\"", "Quote", 222],
];
for (const [digit, sign] of Object.entries(")!@#$%^&*(")) {
  TYPING_KEYS.push([digit + sign, `Digit${digit}`, digit.charCodeAt(0)]);
}
for (const letter of "ABCDEFGHIJKLMNOPQRSTUVWXYZ") {
  TYPING_KEYS.push([letter + letter.toLowerCase(), `Key${letter}`, letter.charCodeAt(0)]);
}

/** A character that the keyboard lacks comes without a code, as a composed one does. */
function keyTyping(text: string): Key {
  const found = TYPING_KEYS.find(([types]) => types.includes(text));
  const [, code, windowsVirtualKeyCode] = found ?? ["", "", 0];
  return { windowsVirtualKeyCode, key: text, code, text };
}

const KEYS = new Map<string, Key>([
  ["Enter", { windowsVirtualKeyCode: 13, text: "\r" }],
  ["Tab", { windowsVirtualKeyCode: 9 }],
  ["Escape", { windowsVirtualKeyCode: 27 }],
  ["Backspace", { windowsVirtualKeyCode: 8 }],
  ["Space", keyTyping(" ")],
  ["ArrowUp", { windowsVirtualKeyCode: 38 }],
  ["ArrowDown", { windowsVirtualKeyCode: 40 }],
  ["ArrowLeft", { windowsVirtualKeyCode: 37 }],
  ["ArrowRight", { windowsVirtualKeyCode: 39 }],
  ["PageUp", { windowsVirtualKeyCode: 33 }],
  ["PageDown", { windowsVirtualKeyCode: 34 }],
  ["Home", { windowsVirtualKeyCode: 36 }],
  ["End", { windowsVirtualKeyCode: 35 }],
  ...Array.from("0123456789", (digit): [string, Key] => [digit, keyTyping(digit)]),
]);

/** The press and the release, as the debugger takes them. */
function eventsOf(name: string, { windowsVirtualKeyCode, key = name, code = name, text }: Key) {
  const both = { key, code, windowsVirtualKeyCode };
  return [
    { type: text ? "keyDown" : "rawKeyDown", ...both, text },
    { type: "keyUp", ...both },
  ] as const;
}

/** Throws for a key that isn't offered. */
export function keyEventsOf(name: string) {
  const known = KEYS.get(name);
  if (known) return eventsOf(name, known);
  throw new Error(`There is no key ${name} to press. Press one of ${[...KEYS.keys()].join(", ")}.`);
}

/** An empty text is a Delete. */
export const typingEventsOf = (character: string) =>
  character
    ? eventsOf(character, keyTyping(character))
    : eventsOf("Delete", { windowsVirtualKeyCode: 46 });
