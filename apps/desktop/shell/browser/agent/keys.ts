// The keys that the agent may press.

type Key = {
  windowsVirtualKeyCode: number;
  /** What the page reads as `event.key` and `event.code`, where that isn't the key's name. */
  key?: string;
  code?: string;
  /** What the key types. A form takes the carriage return as its submit. */
  text?: string;
};

const digitKey = (digit: string): [string, Key] => [
  digit,
  { windowsVirtualKeyCode: digit.charCodeAt(0), code: `Digit${digit}`, text: digit },
];

const KEYS = new Map<string, Key>([
  ["Enter", { windowsVirtualKeyCode: 13, text: "\r" }],
  ["Tab", { windowsVirtualKeyCode: 9 }],
  ["Escape", { windowsVirtualKeyCode: 27 }],
  ["Backspace", { windowsVirtualKeyCode: 8 }],
  ["Space", { windowsVirtualKeyCode: 32, key: " ", text: " " }],
  ["ArrowUp", { windowsVirtualKeyCode: 38 }],
  ["ArrowDown", { windowsVirtualKeyCode: 40 }],
  ["ArrowLeft", { windowsVirtualKeyCode: 37 }],
  ["ArrowRight", { windowsVirtualKeyCode: 39 }],
  ["PageUp", { windowsVirtualKeyCode: 33 }],
  ["PageDown", { windowsVirtualKeyCode: 34 }],
  ["Home", { windowsVirtualKeyCode: 36 }],
  ["End", { windowsVirtualKeyCode: 35 }],
  ...Array.from("0123456789", digitKey),
]);

/** The press and the release, as the debugger takes them. Throws for a key that isn't offered. */
export function keyEventsOf(name: string) {
  const known = KEYS.get(name);
  if (!known) {
    throw new Error(
      `There is no key ${name} to press. Press one of ${[...KEYS.keys()].join(", ")}.`,
    );
  }
  const { windowsVirtualKeyCode, key = name, code = name, text } = known;
  const both = { key, code, windowsVirtualKeyCode };
  return [
    { type: text ? "keyDown" : "rawKeyDown", ...both, text },
    { type: "keyUp", ...both },
  ] as const;
}
