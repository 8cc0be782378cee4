// Builds the CSS of exactly the utility classes that a page's sources mention.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Bundler } from "./bundle.ts";
import type { Packages } from "./packages.ts";

/**
 * Also the prefix of the stylesheet ids in PAGE_CSS_INPUT, which loadStylesheet cuts off by its
 * length.
 */
const COMPILER = "tailwindcss";
const ANIMATIONS = "tw-animate-css";
export const CSS_PACKAGES = [COMPILER, ANIMATIONS];

/** The kit's light theme. */
const COLOURS = Object.entries({
  background: "1 0 0",
  foreground: "0.145 0 0",
  card: "1 0 0",
  "card-foreground": "0.145 0 0",
  popover: "1 0 0",
  "popover-foreground": "0.145 0 0",
  primary: "0.205 0 0",
  "primary-foreground": "0.985 0 0",
  secondary: "0.97 0 0",
  "secondary-foreground": "0.205 0 0",
  muted: "0.97 0 0",
  "muted-foreground": "0.556 0 0",
  accent: "0.97 0 0",
  "accent-foreground": "0.205 0 0",
  destructive: "0.577 0.245 27.325",
  border: "0.922 0 0",
  input: "0.922 0 0",
  ring: "0.708 0 0",
  "chart-1": "0.646 0.222 41.116",
  "chart-2": "0.6 0.118 184.704",
  "chart-3": "0.398 0.07 227.392",
  "chart-4": "0.828 0.189 84.429",
  "chart-5": "0.769 0.188 70.08",
});

/** The properties that the previous major version could fade by a class of its own ("bg-opacity-50"). */
const FADED = {
  bg: "background-color",
  text: "color",
  border: "border(?:-[a-z]+)*-color",
  ring: "--tw-ring-color",
};

/**
 * `within` is the selector that receives the variable, by default the element itself. The fade
 * variables are registered as not inherited, so they must be set on exactly what is coloured: the
 * placeholder, or the children that "divide" draws borders on.
 */
const FADING_CLASSES: [name: string, faded: keyof typeof FADED, within?: string][] = [
  ["bg", "bg"],
  ["text", "text"],
  ["placeholder", "text", "&::placeholder"],
  ["border", "border"],
  ["divide", "border", ":where(& > :not(:last-child))"],
  ["ring", "ring"],
];

const fadeOf = (faded: string) => `--brivane-${faded}-fade`;

/**
 * The first line fixes the order of the layers, so utilities win over base styles. In a fading
 * class, the declaration whose value doesn't fit is dropped: "bg-opacity-50" gives 50 * 1% and
 * "bg-opacity-[0.5]" gives 0.5 * 100%, both 50%. The inline theme makes a class such as "bg-card"
 * refer to `--card` itself, so a page that sets this variable changes the class too.
 */
const PAGE_CSS_INPUT = `
@layer theme, base, components, utilities;
@import "${COMPILER}/theme.css" layer(theme);
@import "${COMPILER}/preflight.css" layer(base);
@import "${COMPILER}/utilities.css" layer(utilities);
@import "${ANIMATIONS}";

@custom-variant dark (&:is(.dark *));

/* Pages written for the compiler's previous major version still use these. */
@utility flex-shrink { flex-shrink: 1; }
@utility flex-shrink-0 { flex-shrink: 0; }
@utility flex-grow { flex-grow: 1; }
@utility flex-grow-0 { flex-grow: 0; }
@utility overflow-ellipsis { text-overflow: ellipsis; }
${FADING_CLASSES.map(
  ([name, faded, within = "&"]) => `@utility ${name}-opacity-* { ${within} {
    ${fadeOf(faded)}: calc(--value(number) * 1%);
    ${fadeOf(faded)}: calc(--value([number]) * 100%);
  } }`,
).join("\n")}

:root {
  --radius: 0.625rem;
  ${COLOURS.map(([name, value]) => `--${name}: oklch(${value});`).join("\n")}
}

@theme inline {
  ${COLOURS.map(([name]) => `--color-${name}: var(--${name});`).join("\n")}
  --radius-sm: calc(var(--radius) - 4px);
  --radius-md: calc(var(--radius) - 2px);
  --radius-lg: var(--radius);
  --radius-xl: calc(var(--radius) + 4px);
}

@layer base {
  * { @apply border-border outline-ring/50; }
  body { @apply bg-background text-foreground; }
}`;

export function createCssBuilder(packages: Packages, { minifyCss }: Pick<Bundler, "minifyCss">) {
  // The compiler calls this for each import. "tailwindcss/theme.css" becomes "/theme.css" in that
  // package's folder, while the animations are imported by their bare name and need the path of
  // their file. `base` is the folder from which imports inside the stylesheet are resolved.
  async function loadStylesheet(id: string) {
    const path =
      id === ANIMATIONS
        ? join(packages.folderOf(ANIMATIONS), "dist/tw-animate.css")
        : join(packages.folderOf(COMPILER), id.slice(COMPILER.length));
    return { path, base: dirname(path), content: readFileSync(path, "utf8") };
  }

  return {
    packageFolders: () => CSS_PACKAGES.map(packages.folderOf),

    async buildPageCss(sources: readonly string[]): Promise<string> {
      const { compile } = await import("tailwindcss");
      // A new compiler for each page: one that is reused keeps the classes of earlier pages.
      const compiler = await compile(PAGE_CSS_INPUT, {
        base: packages.serverFolder,
        loadStylesheet,
      });
      // The fades come after the build, since they depend on the classes it wrote, and before
      // minifying, since their pattern expects the space after a property's colon. The line break
      // between sources keeps the last word of one from joining the first word of the next.
      return minifyCss(withFades(compiler.build(candidatesIn(sources.join("\n")))));
    },
  };
}

/** Where the page uses a fading class, every colour of that property follows it. */
const withFades = (css: string): string =>
  Object.entries(FADED).reduce((faded, [name, property]) => {
    const fade = fadeOf(name);
    // The variable's name is in the built CSS only when the page uses a fading class, so other
    // pages keep plain colours.
    if (!css.includes(fade)) return faded;
    // `background-color: var(--card)` becomes `color-mix(in srgb, var(--card)
    // var(--brivane-bg-fade), transparent)`, and the initial 100% leaves a colour as it was. The
    // lookbehind stops `color` from matching the end of `background-color`. `inherit` is skipped
    // because color-mix can't take it as a colour.
    const colour = new RegExp(`(?<=[\\s{;]${property}: )(?!inherit)[^;{}]+`, "g");
    return `${faded.replace(colour, `color-mix(in srgb, $& var(${fade}), transparent)`)}
@property ${fade} { syntax: "<percentage>"; inherits: false; initial-value: 100%; }`;
  }, css);

/** A class may hold a single quote or stand between two, so the text is split both ways. */
const candidatesIn = (text: string) => [
  ...new Set(text.split(/[\s"`]+/)).union(new Set(text.split(/[\s"'`]+/))),
];
