// The route through which the agent's `execute_capability` tool reaches the rail.
import { CLOUD_CAPABILITY_ROUTE } from "../agent/connectors/capability-calls.ts";
import { requireClientScope } from "../core/http/authentication.ts";
import { readJsonBody } from "../core/http/bodies.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { capabilityCallOf } from "../features/rail/relay/capability-call.ts";
import type { RelayNeeds } from "../features/rail/relay/relay.ts";
import type { RouteHandlers } from "./table.ts";

export function createCapabilityRelayRoutes(needs: RelayNeeds): RouteHandlers {
  // The import sits inside the function, so the relay's module isn't loaded when the route table
  // is built, only once a call needs it.
  const load = async () => (await import("../features/rail/relay/relay.ts")).createRelay(needs);
  let loading: ReturnType<typeof load> | undefined;
  return {
    [`POST ${CLOUD_CAPABILITY_ROUTE}` as const]: async (context) => {
      requireClientScope(context, "collaborator");
      const call = capabilityCallOf(await readJsonBody(context.request));
      // The promise is kept, not the relay, so calls that arrive during the import share one
      // relay. A request without the scope, or with a bad body, throws before this line and loads
      // nothing.
      loading ??= load();
      return jsonResponse(await (await loading)(call));
    },
  };
}
