/** Lets the up and down arrows move the focus among the controls inside an element. */
export function focusNeighbour(
  event: Pick<KeyboardEvent, "key" | "preventDefault">,
  inside: Element,
) {
  if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
  event.preventDefault();
  const controls = [...inside.querySelectorAll<HTMLElement>("input, button:enabled")];
  const at = controls.indexOf(document.activeElement as HTMLElement);
  const next = event.key === "ArrowDown" ? (at + 1) % controls.length : Math.max(at, 0) - 1;
  controls.at(next)?.focus();
}

export const focusComposer = () =>
  document.querySelector<HTMLElement>(".composer textarea")?.focus();
