import type { ServerConfig } from "../core/config/server-config.ts";
import { joinRail } from "../features/rail/join.ts";

/**
 * Gives the lower layers what they need of the higher ones. A managed engine starts before the
 * server and needs it as well: the rail and the installed plugins decide which skills it gets.
 */
export function joinLayers(config: ServerConfig): void {
  joinRail(config);
}
