// Links for the app's page: from notifications, command lines and the system.
import { isLink } from "@ombrelay/foundation/process/relaunch-options";

type Needs = {
  /** Whether the page that gets the links has loaded. */
  ready(): boolean;
  send(links: string[]): void;
};

/** Keeps links until a page is ready, and hands each over once: the page would open it twice. */
export function createDeepLinkQueue({ ready, send }: Needs) {
  const waiting: string[] = [];
  const flush = () => {
    if (waiting.length > 0 && ready()) send(waiting.splice(0));
  };
  return {
    flush,
    queue(links: readonly string[]) {
      waiting.push(...links.filter(Boolean));
      flush();
    },
  };
}

/** The app links and web addresses of a command line. */
export const forwardedDeepLinks = (commandLine: readonly string[]): string[] =>
  commandLine
    .slice(1)
    .map((argument) => argument.trim())
    .filter(isLink);
