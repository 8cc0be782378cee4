// Running the app's code in a page, and hearing the page's console.
import type { Protocol } from "devtools-protocol";
import { raise } from "../api/events.ts";
import type { ContentsFeature } from "./page.ts";

/**
 * The position in this list is the numeric level handed to listeners, so the order matters:
 * "warning" gives 2, "error" gives 3.
 */
const LEVELS = ["debug", "info", "warning", "error"];
/**
 * Maps both console call types and log levels. Whatever isn't listed, such as "log" or "table",
 * becomes "info" in `report`.
 */
const LEVEL_OF: Record<string, string> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};

/**
 * Objects, functions and errors carry a description; strings have only a value, and `undefined`
 * has neither, which gives the text "undefined".
 */
const textOf = (value: Protocol.Runtime.RemoteObject) => value.description ?? String(value.value);

export const scripting: ContentsFeature = (page) => {
  // The protocol counts lines from 0 and the event counts from 1, so 11 becomes 12. The default of
  // -1 turns an unknown line into 0.
  function report(kind: string, text: string, sourceId = "", line = -1) {
    if (page.isDestroyed) return;
    const message = page.schemes.toApp(text);
    const level = LEVEL_OF[kind] ?? "info";
    const fields = {
      level,
      message,
      lineNumber: line + 1,
      sourceId,
      frame: page.contents.mainFrame,
    };
    // The same facts go out twice: as fields of the event object and as separate arguments, for
    // listeners written in either style.
    raise(
      page.contents,
      "console-message",
      fields,
      LEVELS.indexOf(level),
      message,
      line + 1,
      sourceId,
    );
  }

  // Only an explicit `false` turns scripts off; a missing preference leaves them running.
  page.onSetUp(({ send }) => [
    send("Log.enable"),
    ...(page.preferences.javascript === false
      ? [send("Emulation.setScriptExecutionDisabled", { value: true })]
      : []),
  ]);
  page.frames.on("Runtime.consoleAPICalled", ({ type, args, stackTrace }) => {
    const caller = stackTrace?.callFrames[0];
    report(type, args.map(textOf).join(" "), caller?.url, caller?.lineNumber);
  });
  page.frames.on("Runtime.exceptionThrown", ({ exceptionDetails }) => {
    const { text, exception, url, lineNumber } = exceptionDetails;
    report("error", exception ? `${text} ${textOf(exception)}` : text, url, lineNumber);
  });
  page.frames.on("Log.entryAdded", ({ entry }) => {
    if (entry.source !== "network") report(entry.level, entry.text, entry.url, entry.lineNumber);
  });

  return {
    async executeJavaScript(expression, userGesture) {
      // The real runtime holds the code back until the page has loaded.
      if (page.contents.isLoading()) {
        // "destroyed" ends the wait as well, because a page that goes away while loading might
        // never report that it stopped.
        await new Promise<void>((resolve) => {
          page.contents.once("did-stop-loading", resolve).once("destroyed", resolve);
        });
      }
      // A promise is awaited in the page, and its result comes back as a plain value instead of a
      // handle to an object there.
      const { result, exceptionDetails } = await page.send("Runtime.evaluate", {
        expression,
        userGesture,
        awaitPromise: true,
        returnByValue: true,
      });
      // A thrown Error arrives as its description, which becomes the message of a new Error here;
      // a thrown string arrives as its value.
      if (exceptionDetails) throw new Error(textOf(exceptionDetails.exception ?? result));
      return result.value;
    },
  };
};
