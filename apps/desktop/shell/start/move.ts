// The move of an older installation's data, and the removal of what earlier versions left.
import { app, dialog } from "electron";
import type { GuardedStep } from "../lifecycle/guarded-steps.ts";
import { createMoveChannels } from "../move/channels.ts";
import {
  removeConnectLinkLeftovers,
  removeGoogleWorkspaceLeftovers,
  removeLeftoverFiles,
} from "../move/leftovers.ts";
import { copyOptions, createMove } from "../move/move.ts";
import { tellOfOwedChats } from "../move/owed-chats.ts";
import { createMigrationChannels } from "../move/snapshot-handoff.ts";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import type { DesktopTelemetry } from "../telemetry/desktop-telemetry.ts";
import { moveRecords } from "../telemetry/outcome-records.ts";
import type { Launch } from "./launch.ts";

export type WiredMove = ReturnType<typeof wireMove>;

/** The telemetry is made later, but before the move runs. */
type Needs = { telemetry(): DesktopTelemetry };

export function wireMove(launch: Launch, { telemetry }: Needs) {
  const { roots, env } = launch;
  // One set of facts for both the move and the later removal of leftover files, so that the two
  // work from the same folders.
  const facts = { roots, env, identity: launch.appIdentifier, isPackaged: app.isPackaged };
  const move = createMove({
    ...facts,
    ...copyOptions(roots),
    appVersion: launch.version,
    // `telemetry()` is called inside the arrow and not while wiring: the constant behind it has no
    // value yet then, and reading it would throw.
    lowerTelemetry: (level) => telemetry().lowerTo(level),
    report(run) {
      for (const record of moveRecords(run)) telemetry().recordOutcome(record);
    },
  });

  const leftoverSteps: GuardedStep[] = [
    { name: "connect-link leftovers", run: () => removeConnectLinkLeftovers(roots.desktop) },
    { name: "Google Workspace leftovers", run: () => removeGoogleWorkspaceLeftovers(roots.server) },
  ];

  // `move` is spread in, so its own `runAtBoot` and `done` stay reachable beside `moveOlderData`.
  return {
    ...move,
    leftoverSteps,
    channels: { ...createMoveChannels(move, roots), ...createMigrationChannels(roots.desktop) },
    async moveOlderData() {
      await move.runAtBoot();
      // Not awaited, so an open message box doesn't keep this method's caller waiting.
      void tellOfOwedChats(move, {
        showMessageBox: (options) => dialog.showMessageBox(options),
        readLanguage: () => readAppLanguage(roots),
      });
      // `runAtBoot` can return with the move not done; the leftover files are then kept.
      if (!move.done()) return;
      // A file that can't be removed is logged with its path, and doesn't fail the method.
      for (const { path, message } of (await removeLeftoverFiles(facts)).errors) {
        console.warn("[leftovers] could not remove", path, message);
      }
    },
  };
}
