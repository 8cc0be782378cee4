// Keeps a save in the window from silently replacing a newer skill or command: others change the file,
// too, such as the member on another computer that shares the folder.

/** By file, for the whole process: the text that the window was shown last, or saved itself. */
const shown = new Map<string, string>();

export const noteShownText = (path: string, text: string): void => void shown.set(path, text);

/**
 * A sentence for the member when saving `next` would replace a text that no window was shown. Their next
 * save goes through.
 */
export function newerTextRefusal(path: string, found: string | null, next: string) {
  const known = shown.get(path);
  if (!found || known === undefined || [known, next].includes(found)) return undefined;
  noteShownText(path, found);
  return "Not saved: since you opened it here, the text was changed somewhere else, such as on another computer. Open it again to see the newer text, or save once more to replace that with yours.";
}
