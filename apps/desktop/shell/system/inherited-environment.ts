import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";

/**
 * Mends the variables that the system started the app with, since the engine, the terminal and
 * the agent's commands inherit them.
 */
export function mendInheritedEnvironment(
  env: Record<string, string | undefined>,
  platform: NodeJS.Platform,
): void {
  // An AppImage's runtime sets it, and zsh then starts every program under that name: neither Rust's
  // tools nor a Python environment would work.
  delete env["ARGV0"];
  // Unlike the other systems, macOS starts an app without a locale. Programs then take each byte for a
  // letter: an "ü" can't be typed in the terminal, and `tr` or `cut` break it in the member's files.
  if (platform === "darwin" && !namesEncoding(env)) env["LANG"] = "en_US.UTF-8";
  // Many companies read all encrypted traffic with a certificate of their own, which only the system's
  // store has. The engine and many connectors would refuse every connection to the internet there.
  env["NODE_USE_SYSTEM_CA"] ??= "1";
}

const namesEncoding = (env: Environment) =>
  ["LC_ALL", "LC_CTYPE", "LANG"].some((name) => environmentValue(env, name));
