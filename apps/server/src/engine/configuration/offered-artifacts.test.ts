/*
 * Follows one server through a change of the artifacts offer, to show that the running engine's
 * answer lags behind the stored one until a rebuild is noted. The steps depend on their order,
 * since the config remembers the engine's state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ArtifactsPort, setArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { writeStoredArtifactsOffer } from "../../core/state/app-rows.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { artifactsOffered, engineOffersArtifacts, noteEngineRebuilt } from "./offered-artifacts.ts";

test("the engine has the artifact tools that were offered when it was last built", async (t) => {
  const { config } = await temporaryServer(t);
  assert.equal(await artifactsOffered(config), false); // without the desktop there are none
  setArtifactsPort({} as ArtifactsPort);
  t.after(() => setArtifactsPort(null));
  assert.equal(await artifactsOffered(config), true);
  assert.equal(engineOffersArtifacts(config, true), true);

  await writeStoredArtifactsOffer(config, "not-offered");
  assert.equal(await artifactsOffered(config), false);
  // The `false` passed here has no effect: the earlier call already stored `true` through `??=`.
  assert.equal(engineOffersArtifacts(config, false), true);
  await noteEngineRebuilt(config);
  assert.equal(engineOffersArtifacts(config, true), false);
});
