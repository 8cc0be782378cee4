// Lets requests made by Node's client share a partition's cookie jar, which Chromium keeps.
import type { Protocol } from "devtools-protocol";
import { ignoreGone } from "../chromium/connection.ts";
import type { Partition } from "./sessions.ts";

/**
 * Opens the partition if need be, since the jar lives in Chromium. With no fitting cookie the
 * result is empty, and `fetchOnce` then sets no header.
 */
export async function cookieHeader(partition: Partition, url: URL): Promise<string> {
  const { browser, browserContextId } = await partition.open();
  const { cookies } = await browser.send("Storage.getCookies", { browserContextId });
  return cookies
    .filter((cookie) => belongsTo(cookie, url))
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

export async function storeCookies(partition: Partition, url: URL, lines: string[]) {
  // A server may set cookies for its own host or a domain above it. One that names a foreign
  // domain is dropped.
  const cookies = lines
    .map((line) => parseCookie(line, url))
    .filter(({ domain }) => !domain || isWithin(url.hostname, domain));
  // Returns before `open`, so a response without cookies doesn't need the browser.
  if (cookies.length === 0) return;
  const { browser, browserContextId } = await partition.open();
  await browser.send("Storage.setCookies", { cookies, browserContextId }).catch(ignoreGone);
}

/**
 * The dot put before the host lets ".example.com" match both "example.com" and "a.example.com",
 * but not "badexample.com". A domain without a dot belongs to exactly one host.
 */
const isWithin = (host: string, domain: string) =>
  domain.startsWith(".") ? `.${host}`.endsWith(domain) : host === domain;

function belongsTo({ domain, path, secure }: Protocol.Network.Cookie, url: URL): boolean {
  const isSecure = url.protocol === "https:" || /^(127\.|localhost$)/.test(url.hostname);
  // Both sides end in a slash, so the path "/app" covers "/app" and "/app/x" but not "/apple".
  const isBelow = `${url.pathname}/`.startsWith(path.endsWith("/") ? path : `${path}/`);
  return isWithin(url.hostname, domain) && isBelow && (isSecure || !secure);
}

function parseCookie(line: string, url: URL): Protocol.Network.CookieParam {
  // The pattern splits at the first "=" and keeps the rest together: "a=b=c" gives the name "a"
  // and the value "b=c".
  const [[name = "", value = ""] = [], ...rest] = line
    .split(";")
    .map((part) => part.split(/=(.*)/s).map((text) => text.trim()));
  const attributes = new Map(rest.map(([key = "", text = ""]) => [key.toLowerCase(), text]));
  const domain = attributes.get("domain")?.replace(/^\./, "");
  // Both are turned into seconds since 1970, and "max-age" wins over "expires". With neither, the
  // date is NaN, which becomes undefined below and makes a session cookie.
  const expires = attributes.has("max-age")
    ? Date.now() / 1000 + Number(attributes.get("max-age"))
    : Date.parse(attributes.get("expires") ?? "") / 1000;
  // Without a path, the folder of the address counts: "/a/b" gives "/a", and "/a" gives "/". An
  // expiry at or before 1970 is raised to 1, which is still long past, so the cookie is deleted.
  return {
    name,
    value,
    url: url.origin,
    domain: domain && domain !== url.hostname ? `.${domain}` : undefined,
    path: attributes.get("path") || url.pathname.replace(/\/[^/]*$/, "") || "/",
    secure: attributes.has("secure"),
    httpOnly: attributes.has("httponly"),
    sameSite: (["Strict", "Lax", "None"] as const).find(
      (mode) => mode.toLowerCase() === attributes.get("samesite")?.toLowerCase(),
    ),
    expires: Number.isNaN(expires) ? undefined : Math.max(expires, 1),
  };
}
