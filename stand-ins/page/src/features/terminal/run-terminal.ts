// Joins a terminal emulator in the page to a shell of the main process.
import "@xterm/xterm/css/xterm.css";
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import type { TerminalOutput } from "@ombrelay/types/desktop/terminal";
import { FitAddon } from "@xterm/addon-fit";
import { Terminal } from "@xterm/xterm";

const FONT = {
  fontFamily: '"JetBrains Mono Variable", monospace',
  fontSize: 12.5,
  lineHeight: 1.2,
};
/** Dark in both themes, since programs choose their colours for a dark ground. */
const THEME = { background: "#171518", foreground: "#ebe8ea", cursor: "#dc9cc2" };

type Needs = {
  shells: DesktopBridge["terminal"];
  element: HTMLElement;
  folder: string | undefined;
  onExit(): void;
};

/** The shell runs until the signal, or until the page goes away. */
export async function runTerminal({ shells, element, folder, onExit }: Needs, signal: AbortSignal) {
  // The emulator measures its letters once.
  await document.fonts.load(`${FONT.fontSize}px ${FONT.fontFamily}`);
  if (signal.aborted) return;
  const atEnd = (end: () => unknown) =>
    signal.aborted ? end() : signal.addEventListener("abort", end);

  const screen = new Terminal({ ...FONT, theme: THEME, scrollback: 5000 });
  const fit = new FitAddon();
  screen.loadAddon(fit);
  screen.open(element);
  fit.fit();
  screen.focus();
  atEnd(() => screen.dispose());

  // The shell's first output can come before its id.
  const early: TerminalOutput[] = [];
  let take = (output: TerminalOutput): unknown => early.push(output);
  atEnd(shells.onData((output) => void take(output)));
  const { terminalId } = await shells.create({ cwd: folder, cols: screen.cols, rows: screen.rows });
  const kill = () => shells.kill(terminalId);
  atEnd(kill);
  if (signal.aborted) return;
  // A reload leaves the window's shells running, and no page would know them.
  window.addEventListener("pagehide", kill, { signal });

  take = (output) => output.terminalId === terminalId && screen.write(output.data);
  for (const output of early.splice(0)) take(output);
  atEnd(shells.onExit((exit) => exit.terminalId === terminalId && onExit()));
  screen.onData((data) => shells.write(terminalId, data));
  screen.onResize(({ cols, rows }) => shells.resize(terminalId, cols, rows));
  const sizes = new ResizeObserver(() => element.checkVisibility() && fit.fit());
  sizes.observe(element);
  atEnd(() => sizes.disconnect());
}
