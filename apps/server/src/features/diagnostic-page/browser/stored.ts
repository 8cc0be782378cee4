// What the page keeps in the browser. A browser that refuses it keeps nothing, which is no failure.
import { takeToken } from "./address.ts";

type Store = "sessionStorage" | "localStorage";

const TOKEN_KEY = "ombrelay.toy.token";

export function readStored(store: Store, key: string): string {
  try {
    return window[store].getItem(key)?.trim() ?? "";
  } catch {
    return "";
  }
}

export function writeStored(store: Store, key: string, value: string): void {
  try {
    window[store].setItem(key, value);
  } catch {
    // See above.
  }
}

/** The token of the address, which then loses it, or else the one kept for this tab. */
export function readToken(): string {
  const { token, rest } = takeToken(location.hash);
  if (!token) return readStored("sessionStorage", TOKEN_KEY);
  writeStored("sessionStorage", TOKEN_KEY, token);
  const address = location.pathname + location.search + (rest && `#${rest}`);
  history.replaceState(history.state, "", address);
  return token;
}
