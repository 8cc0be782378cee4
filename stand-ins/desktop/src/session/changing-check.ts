import { ignoreGone } from "../chromium/connection.ts";
import type { Check } from "../chromium/gate.ts";
import type { Partition, Place } from "./sessions.ts";

/**
 * A check at the gate of a partition's Chromium, which may not run yet. Returns the function that
 * says what is to be held for it; with no patterns the check is removed.
 */
export function createChangingCheck(partition: Partition, judge: Check["judge"]) {
  let patterns: Check["patterns"] = [];
  let place: Place | undefined;
  let added: Promise<(() => Promise<void>) | undefined> | undefined;

  function apply() {
    added?.then((remove) => remove?.()).catch(ignoreGone);
    const gate = patterns.length > 0 ? place?.browser.gate : undefined;
    added = gate?.add({ patterns, judge }).catch(ignoreGone);
  }
  partition.whenOpened(async (opened) => {
    place = opened;
    apply();
    await added;
  });

  return (wanted: Check["patterns"]) => {
    patterns = wanted;
    apply();
  };
}
