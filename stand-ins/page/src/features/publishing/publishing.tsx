// Publishing pages as artifacts of the organisation.
import "./publishing.css";
import {
  type CapabilityRefresh,
  PUBLISH_PERMISSION,
  WITHDRAW_PERMISSION,
} from "@ombrelay/types/artifacts";
import { useEffect } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useRepeat } from "../../app/hooks.ts";
import { ApprovalCard, FailureLine, PublishedCard } from "./cards.tsx";
import { PublishRow } from "./publish-row.tsx";

const REFRESH_EVERY_MS = 60_000;

/** Has the server ask what the organisation allows, and reloads the engine when that has changed. */
function useCapabilityRefresh() {
  const { server, account, engineReloads, notices } = useApp();
  async function refresh() {
    const { changed } = await server.ask<CapabilityRefresh>(
      "POST /app/artifacts/capability/refresh",
    );
    // Not awaited: the reload waits for running chats, and the switches must stay fresh meanwhile.
    if (changed) engineReloads.request().catch(notices.fail);
  }
  useRepeat(refresh, REFRESH_EVERY_MS);
  useEffect(() => account.organisationId.subscribe(() => void refresh().catch(notices.fail)));
}

export const publishing: Feature = {
  duties: [useCapabilityRefresh],
  fileRows: [PublishRow],
  toolCards: [
    { tool: "publish", View: PublishedCard },
    { tool: "publish", View: FailureLine },
    { tool: "withdraw", View: FailureLine },
  ],
  permissionCards: [
    { permission: PUBLISH_PERMISSION, View: ApprovalCard },
    { permission: WITHDRAW_PERMISSION, View: ApprovalCard },
  ],
};
