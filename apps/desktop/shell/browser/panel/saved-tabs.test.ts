/*
 * Runs the saved tabs against a real file in a temporary folder, once through the delayed write
 * and once through the immediate one.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createSavedTabs } from "./saved-tabs.ts";

/**
 * Survives a round trip unchanged: the address is https, the label isn't empty and `activeTabId`
 * names a listed tab.
 */
const listOf = (label: string) => ({
  tabs: [{ id: "tab", url: "https://tea.example/", label, chatId: null }],
  activeTabId: "tab",
});

test("changes in quick succession are written once, by themselves", async (t) => {
  const file = join(await temporaryFolder(t), "tabs.json");
  const saved = createSavedTabs(file);
  saved.saveMemberTabs(listOf("first"));
  // Replaces the waiting text but keeps the first call's timer.
  saved.saveMemberTabs(listOf("second"));
  // The file appears by a rename, so it is complete once it exists.
  while (!existsSync(file)) await pause(20);
  assert.deepEqual(saved.read(), listOf("second"));
});

test("a list whose write failed is written again", async (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  const file = join(await temporaryFolder(t), "tabs.json");
  const saved = createSavedTabs(file);
  // A folder at the file's path makes the write fail.
  mkdirSync(file);
  saved.saveMemberTabs(listOf("tea"));
  saved.saveMemberTabsNow();
  assert.equal(warn.mock.callCount(), 1);
  rmSync(file, { recursive: true });
  // The failure cleared `wanted`, so the same list counts as a change again.
  saved.saveMemberTabs(listOf("tea"));
  saved.saveMemberTabsNow();
  assert.deepEqual(saved.read(), listOf("tea"));
});
