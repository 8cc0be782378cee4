// Short messages at the top of the window.
import { type Failure, toFailure } from "../clients/failure.ts";
import { createStore } from "./store.ts";

const SHOWN_MS = 4000;
const MOST_SHOWN = 3;

export type Notice = { text: string; failure?: Failure };

export function createNotices() {
  const shown = createStore<Notice[]>([]);
  const dismiss = (notice: Notice) => shown.update((all) => all.filter((one) => one !== notice));
  const add = (notice: Notice) =>
    shown.update((all) =>
      [...all.filter(({ text }) => text !== notice.text), notice].slice(-MOST_SHOWN),
    );

  return {
    shown,
    dismiss,
    /** Good news, which goes away by itself. */
    tell(text: string) {
      const notice = { text };
      add(notice);
      setTimeout(() => dismiss(notice), SHOWN_MS);
    },
    /** A failure stays until it is dismissed. */
    fail(error: unknown) {
      const failure = toFailure(error);
      console.warn(`[brivane] ${failure.message}`);
      add({ text: failure.message, failure });
    },
  };
}
