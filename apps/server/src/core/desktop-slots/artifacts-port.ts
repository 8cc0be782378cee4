// The desktop's access to the cloud as the signed-in member. A standalone server has none.

/** The cloud's response, whatever its status; `json` is null when the body isn't JSON. */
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

/** Without `organisation` the page goes to the one that is chosen by then. */
type PublishOptions = { move?: boolean; organisation?: string };

type RecordsBody = { collections: Record<string, { key: string; data: unknown }[]> };

/**
 * Its calls throw only when there is no response to return, with the code "not_signed_in",
 * "missing_org" or "vantor_unavailable". An older desktop lacks the optional members.
 */
export type ArtifactsPort = {
  /** Known to the desktop and its windows alone, and new at each start. */
  memberKey?: string;
  capabilities(): Promise<CloudAnswer>;
  /** Returns the body itself, and throws for any status but 2xx. */
  desktopConfig?(): Promise<unknown>;
  publish(body: PageBody | FolderBody, options?: PublishOptions): Promise<CloudAnswer>;
  importRecords?(id: string, body: RecordsBody): Promise<CloudAnswer>;
  /** Null when nobody is signed in. */
  memberId?(): string | null | Promise<string | null>;
  organisationName?(id: string): Promise<string | undefined>;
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
 * For code that keeps grants made under a port, such as a member's approval. The listener runs
 * synchronously when the port changes, so that no request sees a new port with old grants.
 */
export function onArtifactsPortChange(forget: () => void): () => void {
  watchers.add(forget);
  return () => void watchers.delete(forget);
}
