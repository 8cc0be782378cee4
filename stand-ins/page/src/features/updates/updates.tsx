// Updates of the app. This page checks only when the member asks.
import type { UpdateChannel } from "@ombrelay/types/desktop/updater";
import Download from "lucide-react/icons/download";
import { useEffect } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { createStore, useStore } from "../../app/store.ts";
import { Button } from "../../ui/button.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";

/**
 * Keyed by the reason codes in the updater's answers. A code missing here falls through to the
 * full-stop test in `failed`.
 */
const REASONS: Record<string, string> = {
  unavailable: "This build doesn't update itself.",
  "package-managed": "Your package manager updates this app.",
  "package-install-exists": "The app is also installed as a package. Use that one.",
  "appimage-not-writable": "Move the AppImage to a folder that you may change.",
  "not-in-applications": "Move the app to your Applications folder to update it.",
  "update-not-downloaded": "Download the update first.",
  "newer-update": "A newer version has come out. Download it first.",
};

const NO_USABLE_ANSWER =
  "The update server couldn't be reached, or gave no usable answer. Try again later.";

/**
 * `next` picks the extra button beside "Check for updates". Without it neither Download nor
 * Restart is offered.
 */
type Status = { text: string; next?: "download" | "install" };

const UNKNOWN: Status = { text: "Not checked yet." };
/** Outlives the view, because a download goes on while the member is elsewhere. */
const status = createStore(UNKNOWN);

/** The app's own sentences end with a full stop. The update client's errors may be stack traces. */
const failed = (reason: string): Status => ({
  text: REASONS[reason] ?? (reason.endsWith(".") ? reason : NO_USABLE_ANSWER),
});

export const updates: Feature = {
  order: 90,
  settingsSections: [{ id: "updates", title: "Updates", icon: Download, View: Updates }],
  actions: [
    {
      id: "check-for-updates",
      title: "Check for updates",
      async run({ bridge, notices }) {
        // Runs without the settings view being open, so the result goes to two places: the shared
        // status, which the view shows when opened, and a notice. With `next` set the notice reads
        // like "Version 2.1.0 is available. See Updates in Settings."
        const found = await check(bridge.updater);
        status.set(found);
        const { text, next } = found;
        notices.tell(next ? `${text} See Updates in Settings.` : text);
      },
    },
  ],
};

/**
 * Only turns the updater's answer into a status; both callers store it themselves. A refusal
 * carries a `reason` and has to be ruled out before `available` can be read.
 */
async function check(updater: ReturnType<typeof useApp>["bridge"]["updater"]): Promise<Status> {
  const answer = await updater.check();
  if ("reason" in answer) return failed(answer.reason);
  if (!answer.available) return { text: "The app is up to date." };
  // A version fetched earlier goes straight to the restart button, without a second download.
  const next = answer.downloaded ? "install" : "download";
  return { text: `Version ${answer.latestVersion} is available.`, next };
}

function Updates() {
  const { bridge, notices } = useApp();
  const { updater } = bridge;
  const state = useLoad(() => updater.getChannel());
  const { text, next } = useStore(status);
  useEffect(
    () =>
      updater.onDownloadProgress(({ percent }) => {
        // Rounding down keeps 99.7 at 99%, so 100% appears only once the download is whole. `next`
        // stays "download" because the button must remain mounted: it holds the busy state of the
        // running download, and a second click is ignored while it is busy.
        status.set({ text: `Downloading: ${Math.floor(percent)}%`, next: "download" });
      }),
    [updater],
  );

  // The order matters. The channel is stored first, then the old channel's result is dropped since
  // it may not hold for the new one, and the reload comes last so that the select, which shows the
  // loaded value, reads the new channel.
  async function choose(channel: UpdateChannel) {
    await updater.setChannel(channel);
    status.set(UNKNOWN);
    await state.reload();
  }

  // Progress events write the same status while this waits, and the final answer replaces the last
  // percentage. A failure carries no `next`, so the member starts again from "Check for updates".
  async function download() {
    const answer = await updater.download();
    status.set(answer.ok ? { text: "Ready to install.", next: "install" } : failed(answer.reason));
  }

  async function install() {
    const answer = await updater.installAndRestart();
    // On success the app is about to restart, so the status is left alone.
    if (answer.ok) return;
    // An answer that names a version leaves something to fetch, so Download is offered beside the
    // failure's sentence. Otherwise `next` is cleared and just the check remains.
    status.set({ ...failed(answer.reason), next: answer.version ? "download" : undefined });
  }

  return (
    <Section title="Updates">
      <Rows>
        <Row title="Channel" description="Alpha versions exist for macOS only.">
          <select
            aria-label="Update channel"
            value={state.value?.channel ?? "stable"}
            onChange={({ target }) => choose(target.value as UpdateChannel).catch(notices.fail)}
          >
            <option value="stable">Stable</option>
            <option value="alpha" disabled={bridge.meta.platform !== "darwin"}>
              Alpha
            </option>
          </select>
        </Row>
        <Row title={`Version ${state.value?.currentVersion ?? ""}`} description={text}>
          <Button onClick={() => check(updater).then(status.set)}>Check for updates</Button>
          {next === "download" && <Button onClick={download}>Download</Button>}
          {next === "install" && <Button onClick={install}>Restart to install</Button>}
        </Row>
      </Rows>
    </Section>
  );
}
