// Notes on what a page loads from other hosts, first of all the libraries that the console has too.
import { isShim } from "../compiler/html-scripts.ts";
import { FONT_HOSTS } from "../fonts/references.ts";
import { addressesOf, externalAddress, loadedAddresses, shownElsewhereIn } from "./addresses.ts";
import { isMarkedScript, type PageTag, type PageText } from "./read-page.ts";

const CDN_HOSTS = [
  "jsdelivr.net",
  "unpkg.com",
  "cdnjs.cloudflare.com",
  "esm.sh",
  "esm.run",
  "skypack.dev",
  "jspm.io",
  "jspm.dev",
  "ajax.googleapis.com",
  "bootstrapcdn.com",
  "d3js.org",
  "threejs.org",
];

const BUNDLE_LIBRARIES = [
  { name: "D3", path: /\/d3(?:@|[/.?#]|$)/i, use: "/a/lib/v2/d3.js" },
  {
    name: "highlight.js",
    path: /highlight\.?js|\/highlight\.min\.js/i,
    use: "/a/lib/v2/highlight.js with /a/lib/v2/highlight-light.css or highlight-dark.css",
  },
  { name: "Lucide", path: /lucide/i, use: "/a/lib/v2/lucide.js" },
  { name: "PapaParse", path: /papaparse|\/papa(?:\.min)?\.js/i, use: "/a/lib/v2/papaparse.js" },
  {
    name: "Three.js",
    path: /\/three(?:@|[/.?#]|$)|three\.js/i,
    use: `/a/lib/v2/three.module.js, as import * as THREE from '/a/lib/v2/three.module.js' in a <script type="module">`,
  },
  { name: "Mermaid", path: /mermaid/i, use: "/a/lib/v2/mermaid.js" },
  { name: "KaTeX", path: /katex/i, use: "/a/lib/v2/katex.js with /a/lib/v2/katex.css" },
  {
    name: "Recharts",
    path: /recharts/i,
    use: `it by import * as Recharts from "recharts" in a <script type="text/babel">`,
  },
];

export function bundleLibraryNotes({ tags, named }: PageText): string[] {
  const addresses = outsideAddresses(tags, named);
  return BUNDLE_LIBRARIES.flatMap(({ name, path, use }) => {
    const found = addresses.find(({ rest }) => path.test(rest));
    if (!found) return [];
    return `The page loads ${name} from ${found.host}, which the viewer's content policy blocks: load ${use} instead (the bundle's index is /a/lib/v2/index.json).`;
  });
}

/** A script may name a CDN's pictures and sounds too, which are no code. */
const MEDIA = /\.(?:avif|gif|ico|jpe?g|mp[34]|ogg|png|svg|webm|webp)(?:[?#]|$)/i;

/** Publishing replaces typefaces, but has none for icons: the page would show their names as words. */
const ICON_FONT = /\bfamily=material(?:\+|%20)(?:icons|symbols)/i;

/** A note on all others, without those that publishing replaces. */
export function otherHostsNote({ tags, named }: PageText): string | undefined {
  const isCompiled = tags.some(isMarkedScript);
  const isReplaced = (address: string) =>
    FONT_HOSTS.test(address) || (isCompiled && isShim(address));
  const hosts = outsideAddresses(tags.filter(loadsCode), named)
    .filter(
      ({ rest }) => !MEDIA.test(rest) && !BUNDLE_LIBRARIES.some(({ path }) => path.test(rest)),
    )
    .flatMap(({ host, rest }) => {
      if (ICON_FONT.test(rest)) return `${host} (an icon font)`;
      return isReplaced(host + rest) ? [] : host;
    });
  if (hosts.length === 0) return undefined;
  return `The page loads scripts or styles from ${[...new Set(hosts)].join(", ")}, which the viewer's content policy blocks: write the page without them, or put their code in it.`;
}

const SHOWS_MEDIA = /^(?:img|image|video|audio|source|i?frame|embed|object)$/;

/** The app's viewer cancels each request to another site. */
export function mediaNote({ tags, styles, programs }: PageText): string | undefined {
  const hosts = [
    ...tags.filter(({ name }) => SHOWS_MEDIA.test(name)).flatMap(addressesOf),
    ...[...styles, ...programs].flatMap(shownElsewhereIn),
  ].flatMap((address) => externalAddress(address)?.host ?? []);
  if (hosts.length === 0) return undefined;
  return `The page shows pictures, videos or frames from ${[...new Set(hosts)].join(", ")}, which the app's viewer doesn't load: put them in the page, a picture or video as a data: address, or link to them.`;
}

function outsideAddresses(tags: readonly PageTag[], named: readonly string[]) {
  const external = (addresses: readonly string[]) =>
    addresses.flatMap((one) => externalAddress(one) ?? []);
  return [
    ...external(loadedAddresses(tags)),
    // An address in a script may be a mere link, so only a CDN's counts.
    ...external(named).filter(({ host }) => isCdn(host.toLowerCase())),
  ];
}

const loadsCode = (tag: PageTag) =>
  tag.name === "script"
    ? !isMarkedScript(tag)
    : /\bstylesheet\b/i.test(tag.attributes.get("rel") ?? "");

const isCdn = (host: string) => CDN_HOSTS.some((cdn) => host === cdn || host.endsWith(`.${cdn}`));
