// Keeps a save in a window from silently replacing a newer skill or command: others change the file,
// too, such as the member in another window, or on another computer that shares the folder.

/** The page that asks. A request to the server doesn't say which one it is. */
export type Asking = { sender: object } | null | undefined;

type Shown = {
  /** What any window was shown last, or saved itself. */
  text: string;
  /** The same for each page by itself. */
  byPage: WeakMap<object, string>;
};

/** By file, for the whole process. */
const shown = new Map<string, Shown>();

export function noteShownText(path: string, text: string, asking?: Asking): void {
  // It may have been any page, so what each was shown before no longer counts.
  const known = asking ? shown.get(path)?.byPage : undefined;
  const byPage = known ?? new WeakMap<object, string>();
  if (asking) byPage.set(asking.sender, text);
  shown.set(path, { text, byPage });
}

/**
 * A sentence for the member when saving `next` would replace a text that the window wasn't shown. Their
 * next save goes through.
 */
export function newerTextRefusal(
  path: string,
  found: string | null,
  next: string,
  asking?: Asking,
) {
  const last = shown.get(path);
  const known = (asking && last?.byPage.get(asking.sender)) ?? last?.text;
  if (!found || known === undefined || [known, next].includes(found)) return undefined;
  noteShownText(path, found, asking);
  return "Not saved: since you opened it here, the text was changed somewhere else, such as in another window or on another computer. Open it again to see the newer text, or save once more to replace that with yours.";
}
