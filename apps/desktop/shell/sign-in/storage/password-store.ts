import type { Environment } from "@ombrelay/foundation/process/environment-values";

type Launch = {
  platform: NodeJS.Platform;
  env: Environment;
  /** Whether the command line already has `--password-store`. */
  chosen: boolean;
};

/**
 * The keyring to name at launch on Linux. On a desktop it doesn't recognise (i3, sway), the runtime
 * falls back to plain text even when GNOME Keyring runs. On KDE it finds KWallet by itself.
 */
export function passwordStoreToChoose({ platform, env, chosen }: Launch) {
  if (platform !== "linux" || chosen) return undefined;
  const desktop = `${env["XDG_CURRENT_DESKTOP"] ?? ""}:${env["DESKTOP_SESSION"] ?? ""}`;
  return /kde|plasma/i.test(desktop) ? undefined : "gnome-libsecret";
}
