/**
 * Returns the member's access token for the maker's model API, or nothing when nobody is signed in.
 * `forceRefresh` asks for a new one, after the API has refused the last.
 */
export type AccessTokenProvider = (options?: {
  forceRefresh?: boolean;
}) => Promise<string | null | undefined>;

let installed: AccessTokenProvider | null = null;

export function setBrivaneAccessTokenProvider(provider: AccessTokenProvider | null): void {
  installed = provider;
}

export const getBrivaneAccessTokenProvider = (): AccessTokenProvider | null => installed;
