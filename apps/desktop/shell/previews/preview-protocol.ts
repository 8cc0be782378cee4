// Serves a page that the window holds from an origin of its own. Framed from the app's origin, the
// page would inherit the app's strict policy and could reach the bridge object. The boundary is the
// frame's sandbox, which the window's page sets.
import { randomBytes } from "node:crypto";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { spliceSdk } from "@ombrelay/page-library/splice-sdk";
import type { PreviewChannels } from "@ombrelay/types/desktop/artifact-views";
import type { CustomScheme } from "electron";
import type { Handlers } from "../bridge/handlers.ts";
import { type AssetFolders, createPageAssets, isAssetPath } from "./page-assets.ts";
import { fileResponse, notFound, splitAddress } from "./scheme-requests.ts";

export const PREVIEW_SCHEME = "qj-preview";
export const MAX_PREVIEW_BYTES = 64 * MIB;

export const PREVIEW_SCHEME_ENTRY: CustomScheme = {
  scheme: PREVIEW_SCHEME,
  privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true },
};

/** Without `frame-ancestors`: the app that frames a preview has another origin. */
const PREVIEW_CSP = [
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob: https: http:",
  "img-src 'self' data: blob: https: http:",
  "font-src 'self' data: https: http:",
  "connect-src 'self' data: blob: https: http:",
  "base-uri 'none'",
].join("; ");

const PAGE_HEADERS = {
  "content-type": "text/html; charset=utf-8",
  "content-security-policy": PREVIEW_CSP,
  "cache-control": "no-store",
};

export function createPreviewProtocol(findFolders: () => Promise<AssetFolders>) {
  const store = new Map<string, { content: string; ownerId: number }>();
  const findAsset = createPageAssets(findFolders);

  const channels: Handlers<PreviewChannels, { sender: { id: number } }> = {
    "ombrelay:preview:register"({ sender }, content) {
      if (typeof content !== "string" || Buffer.byteLength(content) > MAX_PREVIEW_BYTES)
        return null;
      const id = randomBytes(16).toString("hex");
      store.set(id, { content, ownerId: sender.id });
      return `${PREVIEW_SCHEME}://${id}/`;
    },
    "ombrelay:preview:revoke"({ sender }, id) {
      if (typeof id === "string" && store.get(id)?.ownerId === sender.id) store.delete(id);
    },
  };

  return {
    channels,

    /** The scheme's request handler. */
    async answer({ url }: Pick<Request, "url">): Promise<Response> {
      const { host = "", path = "" } = splitAddress(PREVIEW_SCHEME, url) ?? {};
      const preview = store.get(host);
      if (!preview) return notFound();
      if (!isAssetPath(path))
        return new Response(spliceSdk(preview.content), { headers: PAGE_HEADERS });
      const asset = await findAsset(path);
      if (!asset) return notFound();
      // From the sandboxed frame's opaque origin, a module or a font is a cross-origin load.
      return fileResponse(asset.bytes, asset.type, { "access-control-allow-origin": "*" });
    },

    revokeForWebContents(webContentsId: number) {
      for (const [id, { ownerId }] of store) if (ownerId === webContentsId) store.delete(id);
    },
  };
}
