/*
 * Keeps an app's command-line switches in one map. It is filled from the arguments, changed by the
 * app through commandLine until the app is ready, and turned back into arguments for Chromium.
 */
import type { CommandLine } from "electron";
import { apiObject } from "../api/objects.ts";
import type { Context } from "../context.ts";

/** The stand-in decides these itself: the debugging port opens only on its own setting. */
const NOT_PASSED_ON = /^(remote-debugging-|password-store$|user-data-dir$|headless$)/;

export function createCommandLine({ app }: Pick<Context, "app">, args: string[]) {
  const switches = new Map<string, string>();
  for (const arg of args) {
    // Splits at the first equals sign: --a=b=c gives the name a and the value b=c, while --a gives
    // an empty value. Other arguments are skipped, and a repeated switch keeps its last value.
    const [, name, value = ""] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (name) switches.set(name, value);
  }

  function requireNotReady(name: string) {
    if (app.isReady()) throw new Error(`The switch "${name}" must be set before the app is ready.`);
  }

  return {
    commandLine: apiObject<CommandLine>("app.commandLine", {
      hasSwitch: (name) => switches.has(name),
      getSwitchValue: (name) => switches.get(name) ?? "",
      appendSwitch(name, value = "") {
        requireNotReady(name);
        switches.set(name, value);
      },
      removeSwitch(name) {
        requireNotReady(name);
        switches.delete(name);
      },
    }),
    // Computed at each call, so it includes what the app has appended or removed by then.
    chromiumSwitches: () => [
      ...[...switches]
        .filter(([name]) => !NOT_PASSED_ON.test(name))
        .map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`)),
      // The headless shell offers its fake microphone only together with this switch.
      ...(switches.has("use-fake-device-for-media-stream")
        ? ["--use-fake-ui-for-media-stream"]
        : []),
    ],
  };
}
