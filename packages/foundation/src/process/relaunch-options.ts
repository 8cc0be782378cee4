import { isAppLink } from "../build/build-identity.ts";

/** Command-line switches that only touch the app's own state, so every build obeys them. */
export const STATE_LAUNCH_SWITCHES = Object.freeze({ reset: "--reset" });

const isResetSwitch = (argument: string) =>
  argument.trim().toLowerCase() === STATE_LAUNCH_SWITCHES.reset;

/** An app link or a web address. */
export const isLink = (argument: string) => isAppLink(argument) || /^https?:\/\//.test(argument);

/** Whether a command line asks for a Reset. */
export const hasResetSwitch = (commandLine: readonly string[]): boolean =>
  commandLine.some(isResetSwitch);

/**
 * What every relaunch passes on. Without the reset switch and the links, which would otherwise reset
 * the app and open the same link at every later start.
 */
export const relaunchOptions = (commandLine: readonly string[] = process.argv) => ({
  args: commandLine.slice(1).filter((given) => !isResetSwitch(given) && !isLink(given.trim())),
});

/** For the one relaunch that resets. */
export const resetRelaunchOptions = () => ({
  args: [...relaunchOptions().args, STATE_LAUNCH_SWITCHES.reset],
});
