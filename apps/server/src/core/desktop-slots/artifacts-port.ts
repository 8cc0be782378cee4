// The desktop's way to the cloud as the signed-in member; a server from the command line has none.

/** The cloud's answer, whatever its status; `json` is null when the body isn't JSON. */
export type CloudAnswer = { status: number; json: unknown };

type PageBody = {
  pathKey: string;
  title: string;
  contentType: "text/html";
  contentBase64: string;
};

type FolderBody = {
  pathKey: string;
  title: string;
  entry: string;
  files: { path: string; contentType: string; contentBase64: string }[];
};

type RecordsBody = { collections: Record<string, { key: string; data: unknown }[]> };

/**
 * Its calls fail only when there is no answer to give: with the code "not_signed_in",
 * "missing_org" or "vantor_unavailable". What is optional here, an older desktop doesn't have.
 */
export type ArtifactsPort = {
  /** Known to the desktop and its windows alone, and new at each start. */
  memberKey?: string;
  capabilities(): Promise<CloudAnswer>;
  /** Answers the body itself, and fails for any status but 2xx. */
  desktopConfig?(): Promise<unknown>;
  publish(body: PageBody | FolderBody, options?: { move?: boolean }): Promise<CloudAnswer>;
  importRecords?(id: string, body: RecordsBody): Promise<CloudAnswer>;
  /** Null when nobody is signed in. */
  memberId?(): string | null | Promise<string | null>;
  withdraw(artifact: { id: string; via: "member" | "agent" }): Promise<CloudAnswer>;
  findByPath(pathKey: string): Promise<CloudAnswer>;
  read?: {
    /** Null without a usable console address. */
    consoleOrigin(): string | null | Promise<string | null>;
    get(id: string): Promise<CloudAnswer>;
    content(id: string): Promise<{ status: number; text: string }>;
    files(id: string): Promise<CloudAnswer>;
    records?(id: string): Promise<CloudAnswer>;
  };
};

let installed: ArtifactsPort | null = null;
const watchers = new Set<() => void>();

/** Installs the port, or removes it with null. */
export function setArtifactsPort(port: ArtifactsPort | null): void {
  installed = port;
  for (const forget of watchers) forget();
}

export const getArtifactsPort = (): ArtifactsPort | null => installed;

/**
 * For whoever keeps what was granted under a port, such as a member's approval: called in the same
 * step as the port changes, so that no request meets a new port with old grants.
 */
export function onArtifactsPortChange(forget: () => void): () => void {
  watchers.add(forget);
  return () => void watchers.delete(forget);
}
