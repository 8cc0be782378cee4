// The page compiler in the built server, asked through the component preview.
import { execFile } from "node:child_process";
import { symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Line } from "./lines.ts";
import { compare, quantile, timed } from "./measuring.ts";
import { makeFolder, startShipped, TOKEN } from "./processes.ts";

const ROOT = join(import.meta.dirname, "../..");
const KIT = join(ROOT, "apps/server/src/features/artifacts/pages/kit");

/**
 * "plain" and "icons" are compiled for time; "chart" serves as the load under which the server's
 * health is watched.
 */
const PAGES = {
  plain: 'export default () => <p className="p-4 text-lg">Hello</p>;',
  icons: `import { Check, House, X } from "lucide-react";
    import { Button } from "@/components/ui/button";
    export default () => <Button><Check /><House /><X /></Button>;`,
  chart: `import { Line, LineChart, XAxis } from "recharts";
    export default () => <LineChart data={[]}><XAxis /><Line dataKey="size" /></LineChart>;`,
};

type Name = keyof typeof PAGES;

export async function measurePages(): Promise<Line[]> {
  await using folder = await makeFolder();
  await layPages(folder.path);
  await using server = await startShipped(folder.path);
  const get = async (path: string) => {
    const headers = { authorization: `Bearer ${TOKEN}` };
    const response = await fetch(`http://127.0.0.1:${server.port}${path}`, { headers });
    // Without this, a page that fails to compile would be timed as if it had succeeded.
    if (!response.ok) throw new Error(`${path}: ${await response.text()}`);
    return (await response.json()) as { html: string };
  };
  const compile = (name: Name) =>
    get(
      `/app/artifacts/preview?${new URLSearchParams({ path: join(folder.path, `${name}.jsx`) })}`,
    );
  // Gives a side for `compare`, and starts nothing until that calls it.
  const ours = (name: Name) => () => timed(() => compile(name));

  /** The 99th percentile of "/health" for as long as `work` takes. */
  async function healthDuring(work: Promise<unknown>) {
    const times: number[] = [];
    let isDone = false;
    // The flag turns when the work fails too, so the loop below ends either way, and `await done`
    // then passes the failure on. It can't turn before the loop's first request, so there is at
    // least one sample.
    const done = work.finally(() => (isDone = true));
    while (!isDone) times.push(await timed(() => get("/health")));
    await done;
    // With up to 100 samples this is the slowest one: 50 samples give index 49. With 200 it is
    // index 198, the second slowest.
    return quantile(times, 0.99);
  }

  const plain = await compare(9, ours("plain"), () =>
    timed(() => bundleNatively(folder.path, "plain")),
  );
  // Both sides are the server here, so the ratio tells what the imports add, not how the bundlers
  // differ.
  const icons = await compare(9, ours("icons"), ours("plain"));
  // The sides give sizes in KB rather than times; `compare` divides whatever numbers it gets. A
  // page without a script yields NaN, which reaches the row instead of passing for a very small
  // size.
  const size = await compare(
    1,
    async () =>
      (/<script>(.*)<\/script>/s.exec((await compile("icons")).html)?.[1]?.length ?? Number.NaN) /
      1024,
    async () => (await bundleNatively(folder.path, "icons")).length / 1024,
  );
  // The compile starts inside the side's function, so sampling begins along with it. The idle side
  // is sampled the same way for two seconds.
  const health = await compare(
    3,
    () => healthDuring(compile("chart")),
    () => healthDuring(new Promise((resolve) => setTimeout(resolve, 2000))),
  );
  return [
    line("time to compile a plain component", "the native bundler's command", plain, 4),
    line("time to compile three icons and a kit button", "a plain component", icons, 2),
    line("size of that page's script", "the native bundler's", size, 1.1, "KB"),
    line('"/health" while a chart compiles, 99th percentile', "the idle server", health, 3),
  ];
}

const line = (
  what: string,
  against: string,
  { ratio, ours, theirs }: Awaited<ReturnType<typeof compare>>,
  atMost: number,
  unit = "ms",
): Line => ({
  what,
  against,
  value: ratio,
  aim: { atMost },
  from: `${ours.toFixed(1)} / ${theirs.toFixed(1)} ${unit}`,
});

/** Each page, and for the native bundler an entry that renders it. */
async function layPages(folder: string) {
  // Lets bare imports such as "recharts" resolve from the temporary folder. The "junction" type
  // matters on Windows alone, where it needs no special rights.
  await symlink(join(ROOT, "node_modules"), join(folder, "node_modules"), "junction");
  for (const [name, code] of Object.entries(PAGES)) {
    await writeFile(join(folder, `${name}.jsx`), code);
    // The component file by itself renders nothing; the entry brings React's DOM renderer into the
    // native bundle.
    await writeFile(
      join(folder, `${name}-entry.jsx`),
      `import { createRoot } from "react-dom/client"; import Page from "./${name}.jsx";
      createRoot(document.getElementById("root")).render(<Page />);`,
    );
  }
}

async function bundleNatively(folder: string, name: Name): Promise<string> {
  const options = "--bundle --minify --target=es2020 --jsx=automatic --legal-comments=none".split(
    " ",
  );
  // The alias turns "@/components/ui/button" into a path below the kit. No output file is named,
  // so the bundle comes back on standard output, where its length can be taken.
  const args = [join(folder, `${name}-entry.jsx`), ...options, `--alias:@=${KIT}`];
  return (await promisify(execFile)(join(ROOT, "node_modules/.bin/esbuild"), args)).stdout;
}
