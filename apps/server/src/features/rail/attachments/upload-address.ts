// The address that a file is uploaded to. Its query is a secret ticket, which the agent never sees.
import {
  BUILD_IS_TEST_BUILD,
  DEFAULT_UPLOAD_ORIGIN,
} from "@ombrelay/foundation/build/build-settings";
import { secureAddress } from "@ombrelay/foundation/build/secure-address";

/** The address to send to; undefined unless it is the upload path on the configured origin. */
export function uploadAddress(address: string, origin: string): string | undefined {
  const url = URL.parse(address);
  if (!url || url.origin !== URL.parse(origin)?.origin) return undefined;
  // A test build's own origin may be plain http on this computer.
  const isSecure = url.protocol === "https:" || (BUILD_IS_TEST_BUILD && secureAddress(url.origin));
  if (origin === DEFAULT_UPLOAD_ORIGIN && !isSecure) return undefined;
  return url.username || url.password || url.pathname !== "/attachment" ? undefined : url.href;
}

/** Replaces the address and its ticket, in every spelling that a message may repeat them in. */
export const scrubAddress = (text: string, address: string): string =>
  addressSecrets(address).reduce((left, secret) => left.replaceAll(secret, "[address]"), text);

/** Longest first, so that the whole address goes before the ticket inside it. */
function addressSecrets(address: string): string[] {
  const url = URL.parse(address);
  const forms = url
    ? [address, url.href, url.search.slice(1), ...url.searchParams.values()].flatMap(spellingsOf)
    : [address];
  return [...new Set(forms)]
    .filter(({ length }) => length > 3)
    .sort((one, other) => other.length - one.length);
}

function spellingsOf(form: string): string[] {
  const encoded = encodeURIComponent(form.toWellFormed());
  try {
    return [form, encoded, decodeURIComponent(form)];
  } catch {
    return [form, encoded];
  }
}
