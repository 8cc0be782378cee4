// The organisation's connections: keeping them alive, their health, and the member's approvals.
import {
  EXECUTE_CAPABILITY_PERMISSION,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
} from "@ombrelay/types/capabilities";
import { Plug } from "lucide-react";
import type { Feature } from "../../app/feature.ts";
import { CapabilityApproval } from "./approval.tsx";
import { RailHealthSection } from "./rail-health.tsx";
import { FirstConnectionGate, useRailRenewal } from "./renewal.tsx";

export const connectors: Feature = {
  order: 30,
  gates: [FirstConnectionGate],
  duties: [useRailRenewal],
  settingsSections: [{ id: "extensions", title: "Connectors", icon: Plug, View: Connectors }],
  permissionCards: [EXECUTE_CAPABILITY_PERMISSION, EXECUTE_LOCKED_CAPABILITY_PERMISSION].map(
    (permission) => ({ permission, View: CapabilityApproval }),
  ),
};

function Connectors() {
  return <RailHealthSection />;
}
