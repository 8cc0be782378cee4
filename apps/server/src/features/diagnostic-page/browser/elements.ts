// DOM helpers of the page. Text is only ever set as text, never as markup.

export const byId = <Found extends HTMLElement = HTMLElement>(id: string) =>
  document.getElementById(id) as Found;

export type Look = "good" | "bad" | "neutral";

export function show(id: string, text: string, look: Look = "neutral"): void {
  const element = byId(id);
  element.textContent = text;
  element.dataset["look"] = look;
}

export const setStatus = (text: string, look: Look): void => show("status", text, look);

export const messageOf = (error: unknown, otherwise: string): string =>
  (error instanceof Error && error.message) || otherwise;

/** Runs a control's action, and shows a failure in the status line. */
export async function attempt(work: () => unknown, otherwise: string): Promise<void> {
  try {
    await work();
  } catch (error) {
    setStatus(messageOf(error, otherwise), "bad");
  }
}

export const onClick = (id: string, work: () => unknown, otherwise = "Failed"): void =>
  byId(id).addEventListener("click", () => attempt(work, otherwise));

/** Creates an element with its children. */
export function make(tag: string, className: string, ...content: (string | Node)[]): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...content);
  return element;
}
