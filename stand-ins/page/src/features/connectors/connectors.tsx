// The organisation's connections with their health and approvals, and the member's own connectors.
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import Plug from "lucide-react/icons/plug";
import type { Feature } from "../../app/feature.ts";
import { useProject } from "../../app/hooks.ts";
import { CapabilityApproval } from "./approval.tsx";
import { DiagnosticsSection } from "./diagnostics.tsx";
import { OwnConnectorsSection } from "./own-connectors.tsx";
import { RailHealthSection } from "./rail-health.tsx";
import { FirstConnectionGate, useRailRenewal } from "./renewal.tsx";

/**
 * Both capability permissions share one card, which tells them apart by `request.permission`. The
 * gate holds its children back until the first renewal has been tried or the wait is over, while
 * the duty keeps looking whether a renewal is due.
 */
export const connectors: Feature = {
  order: 30,
  gates: [FirstConnectionGate],
  duties: [useRailRenewal],
  settingsSections: [{ id: "extensions", title: "Connectors", icon: Plug, View: Connectors }],
  permissionCards: [EXECUTE_CAPABILITY_PERMISSION, EXECUTE_LOCKED_CAPABILITY_PERMISSION].map(
    (permission) => ({ permission, View: CapabilityApproval }),
  ),
};

/**
 * The organisation's section copes with a missing project itself; the other two need one.
 */
function Connectors() {
  const project = useProject();
  // The `key` gives each project a fresh diagnostics section, so a report never shows under
  // another project.
  return (
    <>
      <RailHealthSection />
      {project && <OwnConnectorsSection project={project} />}
      {project && <DiagnosticsSection key={project.id} projectId={project.id} />}
    </>
  );
}
