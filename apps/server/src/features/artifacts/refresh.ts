// Stores what the organisation's cloud says about artifacts, the agent's tools and the model. Without
// a usable response the stored values stay, so that an outage neither hides a tool nor allows one.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textFieldsOf } from "@ombrelay/foundation/values/texts";
import type { CapabilityRefresh } from "@ombrelay/types/artifacts";
import { isAllowed } from "@ombrelay/types/organisation-switch";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { type ArtifactsPort, getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import {
  type ArtifactsOffer,
  updateStoredArtifactsOffer,
  writeRuntimePublishPermission,
  writeStoredOrgControls,
} from "../../core/state/app-rows.ts";
import { orgControlsFromAnswer } from "../../core/state/organisation-controls.ts";
import { writeOmbrelayRuntimeConfigFile } from "../../engine/configuration/file.ts";
import { engineOffersArtifacts } from "../../engine/configuration/offered-artifacts.ts";
import { type AskOutcome, askForArtifacts } from "./offer.ts";

type ReloadEvents = Pick<ReloadEventStore, "markChanged">;

export async function refreshCapabilities(
  config: ServerConfig,
  reloadEvents: ReloadEvents,
): Promise<CapabilityRefresh> {
  const port = getArtifactsPort();
  const organisation = await readBrivaneOrganization(config);
  const [outcome, desktopConfig] = await Promise.all([
    port ? askForArtifacts(port) : ({ kind: "not-offered" } satisfies AskOutcome),
    desktopConfigOf(port),
  ]);
  // What the former organisation allows must not stay stored for the one chosen meanwhile.
  if ((await readBrivaneOrganization(config)) !== organisation)
    return refreshCapabilities(config, reloadEvents);
  const { before, offer } = await updateStoredArtifactsOffer(config, (stored) =>
    outcome.kind === "no-answer" ? stored : outcome.kind,
  );
  const policyChanged =
    outcome.kind === "offered" &&
    (await writeRuntimePublishPermission(config, outcome.publish)).changed;
  // Compared with what the engine has, so that a reload which the window missed is asked for again.
  const givesTools = (stored: ArtifactsOffer) => port !== null && stored !== "not-offered";
  const toolsMoved = givesTools(offer) !== engineOffersArtifacts(config, givesTools(before));
  const controlsChanged = await storeControls(config, desktopConfig, organisation);
  const changed = toolsMoved || policyChanged || controlsChanged;
  if (changed) {
    // The next reload must find the new file.
    await writeOmbrelayRuntimeConfigFile(config);
    reloadEvents.markChanged();
  }
  return { available: offer === "offered", offer, changed, toolsMoved };
}

async function storeControls(
  config: ServerConfig,
  desktopConfig: unknown,
  organisation: string | null,
): Promise<boolean> {
  const controls = orgControlsFromAnswer(desktopConfig);
  if (!controls) return false;
  const { model, allowModelChange } = fieldsOf(desktopConfig);
  const org = textFieldsOf(model, "chat", "effort");
  const lock = isAllowed(allowModelChange) ? undefined : org;
  return (await writeStoredOrgControls(config, controls, { org, lock, organisation })).changed;
}

/** The model that the organisation starts its members on; null when it names none or can't be asked. */
export async function organisationModel() {
  const { model } = fieldsOf(await desktopConfigOf(getArtifactsPort()));
  const pick = textFieldsOf(model, "chat", "effort");
  return pick ? { ...pick, ...textFieldsOf(model, "image") } : null;
}

const desktopConfigOf = async (port: ArtifactsPort | null) =>
  await port?.desktopConfig?.().catch(() => undefined);
