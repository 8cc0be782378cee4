// The record of everything the app has put before the member outside its pages. The viewer draws
// it, and tests read and answer it through the control.
import type { Answer, Shown, ShownInput } from "./remote/messages.ts";

const KEPT_ENTRIES = 1000;

export type ShownRecord = ReturnType<typeof createShownRecord>;

export function createShownRecord({ headless, changed }: { headless: boolean; changed(): void }) {
  const entries: Shown[] = [];
  const unanswered = new Map<number, (answer: Answer) => void>();
  let heldAddresses: string[] | undefined;
  let lastId = 0;
  let holdsDialogs = !headless;

  function note(input: ShownInput, open = false): Shown {
    const entry = { ...input, id: ++lastId, open };
    entries.push(entry);
    if (entries.length > KEPT_ENTRIES)
      entries.splice(
        entries.findIndex((old) => !old.open),
        1,
      );
    changed();
    return entry;
  }

  function answer(id: number, given: Answer): void {
    const settle = unanswered.get(id);
    if (!settle) throw new Error(`Nothing with the id ${id} is waiting for an answer.`);
    settle(given);
  }

  return {
    list: (): readonly Shown[] => entries,
    note,
    answer,
    /** Records a call that only an operating system could carry out. */
    noteCall: (name: string, ...args: unknown[]) => void note({ kind: "call", name, args }),
    /** Shows something until it is answered. An empty answer, or the signal, cancels it. */
    ask(input: ShownInput, signal?: AbortSignal): Promise<Answer> {
      const isHeld = (holdsDialogs || input.kind === "notification") && !signal?.aborted;
      const entry = note(input, isHeld);
      if (!isHeld) return Promise.resolve({});
      return new Promise((resolve) => {
        const cancel = () => answer(entry.id, {});
        signal?.addEventListener("abort", cancel);
        unanswered.set(entry.id, (given) => {
          signal?.removeEventListener("abort", cancel);
          unanswered.delete(entry.id);
          entry.open = false;
          changed();
          resolve(given);
        });
      });
    },
    /** Until `releaseAddresses`, the addresses that the app opens are neither noted nor shown. */
    holdAddresses() {
      heldAddresses = [];
    },
    heldAddresses: () => heldAddresses,
    releaseAddresses() {
      heldAddresses = undefined;
    },
    holdDialogs(hold: boolean) {
      holdsDialogs = hold || !headless;
    },
  };
}
