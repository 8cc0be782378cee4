// For the build alone: a wrong release key would make every shipped AppImage refuse its updates.
import type { BuildSettings } from "@ombrelay/foundation/build/build-settings";
import { messageOf } from "@ombrelay/foundation/values/errors";

/** Throws unless there is no key, or a public key with the given fingerprint. */
export async function checkReleaseKey(
  settings: Pick<BuildSettings, "linuxReleaseKey" | "linuxReleaseKeyFingerprint">,
): Promise<void> {
  const { linuxReleaseKey: armoredKey, linuxReleaseKeyFingerprint: given } = settings;
  if (!armoredKey && !given) return;
  if (!armoredKey || !given) {
    throw new Error(
      "Set DESKTOP_LINUX_RELEASE_KEY and DESKTOP_LINUX_RELEASE_KEY_FINGERPRINT together or not at all",
    );
  }
  const { readKey } = await import("openpgp");
  const key = await readKey({ armoredKey }).catch((cause) => {
    throw new Error(`DESKTOP_LINUX_RELEASE_KEY is no armored key: ${messageOf(cause)}`, { cause });
  });
  if (key.isPrivate()) {
    throw new Error("DESKTOP_LINUX_RELEASE_KEY is a private key. Give only its public half.");
  }
  const actual = key.getFingerprint().toUpperCase();
  if (given.replace(/\s/g, "").toUpperCase() !== actual) {
    throw new Error(
      `DESKTOP_LINUX_RELEASE_KEY_FINGERPRINT is ${given}, but the key's fingerprint is ${actual}`,
    );
  }
}
