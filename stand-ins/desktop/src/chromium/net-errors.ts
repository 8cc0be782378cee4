// The protocol names Chromium's network errors; the runtime's events also carry their numbers.
const NUMBERS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_BLOCKED_BY_CSP: -30,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_EMPTY_RESPONSE: -324,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
};
/** Not -2, which tells an app that the load became a download. */
const ERR_UNEXPECTED = -9;

/**
 * Splits an error text into its name and number: "net::ERR_ABORTED" gives the code "ERR_ABORTED"
 * and the errno -3. A text without the prefix works as well.
 */
export function netErrorOf(text: string): { code: string; errno: number } {
  const code = text.replace(/^net::/, "");
  // An unlisted certificate error still counts as one: "ERR_CERT_REVOKED" gets -207, the number of
  // ERR_CERT_INVALID. Another unlisted name gets -9.
  const fallback = code.startsWith("ERR_CERT_") ? NUMBERS.ERR_CERT_INVALID! : ERR_UNEXPECTED;
  // The code keeps the name it came with even when the number is a fallback, so the two may not
  // match.
  return { code, errno: NUMBERS[code] ?? fallback };
}
