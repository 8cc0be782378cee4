/** The marketplaces: one plugin of the organisation's, and one that a colleague shares. */
import { hash } from "node:crypto";
import { posix } from "node:path";
import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";
import { jsonBodyOf, Refusal } from "../service.ts";

/**
 * Answers the marketplace calls from the constants below, so listings, details and bytes agree
 * with each other. The config objects are not stored: objectsOf computes them from a plugin's
 * files each time, and the ids that a client gets from the resources or the resolved plugin are
 * found again that way when it asks for bytes. Only the confirmations change while the service
 * lives. They are kept by member and plugin, written by the confirmation call and read by
 * describe.
 */
const CHANGED = "2026-01-05T09:00:00.000Z";
const SHARES = "member-shares";
const MARKETPLACES = [
  { id: "example-works", name: "Example Works", updatedAt: CHANGED },
  { id: SHARES, name: "Shared by colleagues", updatedAt: CHANGED },
];

type Plugin = {
  id: string;
  marketplaceId: string;
  name: string;
  description: string;
  /** By their paths, whose first folder names their kind. Bytes are served by a call of their own. */
  files: Record<string, string | Buffer>;
};

const skillMd = (name: string, description: string, instructions: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n\n${instructions}\n`;

const PLUGINS: Plugin[] = [
  {
    id: "plugin-sales",
    marketplaceId: "example-works",
    name: "Sales kit",
    description: "Quotes and follow-ups in the house style.",
    files: {
      "skills/quote/SKILL.md": skillMd("quote", "Writes a quote.", "List the items, then the sum."),
      "skills/quote/logo.gif": Buffer.from(
        "R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==",
        "base64",
      ),
      "commands/follow-up.md": "Write a short follow-up about $ARGUMENTS.\n",
    },
  },
  {
    id: "plugin-word-count",
    marketplaceId: SHARES,
    name: "Word count",
    description: "Counts the words of a text.",
    files: {
      "skills/word-count/SKILL.md": skillMd(
        "word-count",
        "Counts words.",
        "Run `sh scripts/count.sh FILE`.",
      ),
      "skills/word-count/scripts/count.sh": '#!/bin/sh\nwc -w "$1"\n',
    },
  },
];

/**
 * Makes one config object of each file. The ids count from 1 in the order the files are written,
 * so the sales kit has plugin-sales-1 to plugin-sales-3, and a file inserted before others shifts
 * their ids. The type is the path up to the first "s/": "skills/quote/SKILL.md" gives "skill",
 * "commands/follow-up.md" gives "command". A Buffer has null as its rawSourceText, so a client
 * must fetch it from the bytes call.
 */
const objectsOf = ({ id, files }: Plugin) =>
  Object.entries(files).map(([path, content], at) => ({
    id: `${id}-${at + 1}`,
    objectType: path.slice(0, path.indexOf("s/")),
    title: posix.basename(path),
    description: null,
    currentRelativePath: path,
    status: "active",
    updatedAt: CHANGED,
    latestVersion: {
      id: hash("sha1", content),
      rawSourceText: typeof content === "string" ? content : null,
      normalizedPayloadJson: null,
      contentSha256: hash("sha256", content),
    },
  }));

const pluginsIn = (id: string) => PLUGINS.filter(({ marketplaceId }) => marketplaceId === id);

/**
 * Never returns undefined: a missing or unknown id becomes a 404, so callers can use the item at
 * once.
 */
function find<Item extends { id: string }>(items: Item[], id: string | undefined): Item {
  const item = items.find((one) => one.id === id);
  if (!item) throw new Refusal(404, "not_found", `There is nothing with the id "${id}".`);
  return item;
}

export function createPlugins(members: Members) {
  /** By member and plugin. */
  const answers = new Map<string, string>();
  // Goes through members.check, so the answer belongs to the member of this very request, and two
  // members can answer differently for one plugin.
  const answerKey = (request: Request, { id }: Plugin) => `${members.check(request).sub} ${id}`;

  function describe(request: Request, plugin: Plugin) {
    const { id, name, description } = plugin;
    const shared = {
      owner: { kind: "member", displayName: "Robin Example", isMe: false },
      executable: true,
      confirmation: answers.get(answerKey(request, plugin)) ?? "pending",
    };
    // The confirmation and the executable flag go out only with a colleague's plugin; the
    // organisation's own has just its owner's kind.
    const standing = plugin.marketplaceId === SHARES ? shared : { owner: { kind: "organization" } };
    return { id, name, description, updatedAt: CHANGED, state: "active", ...standing };
  }

  return platformService(members, {
    "GET /v1/resources"(request, _params, organization) {
      const marketplaces = MARKETPLACES.map(({ id }) => {
        // Lists ids and dates only; names and contents come from the resolved calls.
        const plugins = pluginsIn(id).map((plugin) => ({
          pluginId: plugin.id,
          lastUpdatedAt: CHANGED,
          configItems: objectsOf(plugin).map(({ id }) => ({
            configItemId: id,
            lastUpdatedAt: CHANGED,
          })),
        }));
        return [id, { lastUpdatedAt: CHANGED, plugins }];
      });
      return Response.json({
        organizationId: organization.id,
        orgMemberId: members.check(request).sub,
        teamIds: [],
        resources: { llmProviders: {}, marketplaces: Object.fromEntries(marketplaces) },
      });
    },
    "GET /v1/marketplaces": () => Response.json({ items: MARKETPLACES }),
    "GET /v1/marketplaces/:id/resolved"(request, { id }) {
      const marketplace = find(MARKETPLACES, id);
      const plugins = pluginsIn(marketplace.id).map((plugin) => describe(request, plugin));
      return Response.json({ marketplace, plugins });
    },
    "GET /v1/plugins/:id/resolved"(request, { id }) {
      const plugin = find(PLUGINS, id);
      const memberships = objectsOf(plugin).map((one) => ({
        configObjectId: one.id,
        configObject: one,
      }));
      return Response.json({ plugin: describe(request, plugin), memberships });
    },
    "GET /v1/plugins/:id/config-objects/:objectId/bytes"(_request, { id, objectId }) {
      const plugin = find(PLUGINS, id);
      const { currentRelativePath } = find(objectsOf(plugin), objectId);
      // The path was made from the keys of this same files object, so the entry exists.
      // Buffer.from takes both kinds of content and encodes a string as UTF-8.
      return new Response(Buffer.from(plugin.files[currentRelativePath]!));
    },
    async "POST /v1/plugins/:id/confirmation"(request, { id }) {
      const { confirmed } = await jsonBodyOf(request);
      // Only the boolean true confirms. A missing field, 1 or "true" counts as declined.
      const confirmation = confirmed === true ? "confirmed" : "declined";
      // The plugin is looked up before anything is stored, so an unknown id leaves the map alone.
      // A second answer replaces the first.
      answers.set(answerKey(request, find(PLUGINS, id)), confirmation);
      return Response.json({ confirmation });
    },
  });
}
