/**
 * Misbehaviour on request. The variable `STAND_IN_FAULTS` and the control's `setFaults` take a comma
 * list of these names; other names in the variable belong to the other stand-ins.
 */
const FAULT_NAMES = [
  "keychain-absent", // the system has no secure storage: every call of it throws
  "keychain-unavailable", // encryption is reported as not available
  "keychain-basic-text", // the back end is the plain-text fallback
  "keychain-denied", // decrypting fails with "temporarily unavailable"
  "keychain-wrong-key", // what was encrypted can't be decrypted
  "keychain-seal-refused", // encrypting fails
  "keychain-rotated", // decrypting works, and asks for the text to be encrypted again
  "browser-fails", // shell.openExternal rejects
  "browser-silent", // shell.openExternal never settles
  "trash-fails", // shell.trashItem rejects
  "offline", // net fails with ERR_INTERNET_DISCONNECTED
  "microphone-denied", // the system refuses the microphone
] as const;

export type FaultName = (typeof FAULT_NAMES)[number];
export type Faults = ReturnType<typeof createFaults>;

export function createFaults(text = "") {
  let active = new Set(text.split(",").map((name) => name.trim()));
  return {
    has: (name: FaultName) => active.has(name),
    set(names: FaultName[]) {
      const unknown = names.find((name) => !FAULT_NAMES.includes(name));
      if (unknown) {
        throw new Error(
          `The desktop has no fault "${unknown}". It has: ${FAULT_NAMES.join(", ")}.`,
        );
      }
      active = new Set(names);
    },
  };
}
