// What the page stores in the browser. If the browser refuses storage, nothing is kept and nothing
// fails.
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
    // Storage is optional.
  }
}

/** The token in the URL, which is then removed from it, or else the one stored for this tab. */
export function readToken(): string {
  const { token, rest } = takeToken(location.hash);
  if (!token) return readStored("sessionStorage", TOKEN_KEY);
  writeStored("sessionStorage", TOKEN_KEY, token);
  const address = location.pathname + location.search + (rest && `#${rest}`);
  history.replaceState(history.state, "", address);
  return token;
}
