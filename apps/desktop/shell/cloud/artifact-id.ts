/** Whether the value can name an artifact in a link. Looser than the cloud's own UUID form. */
export const isArtifactId = (value: unknown): value is string =>
  typeof value === "string" && /^[\w-]{1,64}$/.test(value);
