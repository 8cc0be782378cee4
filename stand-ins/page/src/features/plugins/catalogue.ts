// The plugins that the cloud offers, and those that are installed.
import type { App } from "../../app/app.ts";
import { unwrap } from "../../clients/failure.ts";

/**
 * Plugins from the marketplace with this id are installed without a click, by installShares.
 */
const SHARES = "member-shares";

type Marketplace = { id: string; name: string; updatedAt: string };
type Described = {
  name: string;
  description: string | null;
  updatedAt: string | null;
  confirmation?: string;
};

/**
 * The marketplace is not part of the cloud's plugin entry. readOffer adds it, and install needs it
 * for its request.
 */
export type Offered = Described & { id: string; marketplace: Marketplace };
export type Installed = Described & { pluginId: string; skippedObjects?: { path: string }[] };
/**
 * The plugins are keyed by the same id that an offered plugin carries, which is how an offer is
 * matched with what is installed.
 */
export type InstallRecord = { plugins: Record<string, Installed>; dismissedPluginIds: string[] };
export type Preview = {
  name: string;
  components: { type: string; name: string; description: string | null }[];
  warnings: string[];
};

export function createCatalogue({ bridge: { vantor }, server, notices }: App, projectId: string) {
  const readRecord = () => server.askIn<InstallRecord>(projectId, "GET /cloud-plugins");

  // Asks for all marketplaces at once, yet keeps their order, because Promise.all returns results
  // in the order of its input. One marketplace that fails makes the whole offer fail.
  async function readOffer(): Promise<Offered[]> {
    const { items } = unwrap(await vantor.getMarketplaces()) as { items: Marketplace[] };
    const lists = items.map(async (marketplace) => {
      const resolved = unwrap(await vantor.getMarketplaceResolved(marketplace.id));
      return (resolved as { plugins: Offered[] }).plugins.map((one) => ({ ...one, marketplace }));
    });
    return (await Promise.all(lists)).flat();
  }

  /** Returns the install's warnings. */
  async function install({ id, marketplace }: Offered): Promise<string[]> {
    const resolved = unwrap(await vantor.getPluginResolved(id));
    const body = { resolved, marketplaceId: marketplace.id, marketplace };
    return (await server.askIn<{ warnings: string[] }>(projectId, "POST /cloud-plugins", body))
      .warnings;
  }

  /** Colleagues' shares arrive unasked, unless the member has removed them. */
  async function installShares(offered: Offered[]) {
    const { plugins, dismissedPluginIds } = await readRecord();
    // One at a time: the next share waits for the install before it, and a failed install stops
    // the rest.
    for (const share of offered.filter(({ marketplace }) => marketplace.id === SHARES)) {
      const here = plugins[share.id];
      // A share is left alone only if both its date and its confirmation match the record.
      // Recorded with updatedAt "A" and offered with "B", it is installed again; one that isn't in
      // the record is installed for the first time. A dismissed id is skipped even when its date
      // has changed.
      const isCurrent =
        here?.updatedAt === share.updatedAt && here.confirmation === share.confirmation;
      if (!isCurrent && !dismissedPluginIds.includes(share.id)) await install(share);
    }
  }

  // The shares go first and the resource snapshot is posted after them. The offer returned is the
  // one read at the beginning.
  async function sync(): Promise<Offered[]> {
    const offered = await readOffer();
    await installShares(offered);
    const snapshot = unwrap(await vantor.getResources());
    await server.askIn(projectId, "POST /desktop-cloud-sync", { snapshot });
    return offered;
  }

  return {
    install,
    /** What is installed can still be seen and removed while the cloud doesn't answer. */
    async load() {
      // A failed sync becomes a notice and an empty offer. The record is read after the sync, not
      // beside it, so that it includes the shares just installed. If reading the record fails, the
      // load fails.
      const offered = await sync().catch(notices.fail);
      return { offered: offered ?? [], ...(await readRecord()) };
    },
    async confirm(id: string) {
      const path = `/v1/plugins/${encodeURIComponent(id)}/confirmation`;
      const body = { confirmed: true };
      const { status } = unwrap(await vantor.request({ method: "POST", path, body }));
      // The answer carries its HTTP status as data, so a refusal has to be turned into an error
      // here: 204 passes, 403 throws.
      if (status >= 300)
        throw new Error(`The cloud refused the confirmation with status ${status}.`);
    },
    remove: (id: string) =>
      server.askIn(projectId, `DELETE /cloud-plugins/${encodeURIComponent(id)}`),
    // The same route serves the look-up and the install, and dryRun tells them apart.
    fromRepository: (url: string, dryRun: boolean) =>
      server.askIn<{ preview: Preview; warnings?: string[] }>(projectId, "POST /claude-plugins", {
        url,
        dryRun,
      }),
  };
}
