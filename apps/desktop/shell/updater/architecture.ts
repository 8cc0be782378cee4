// Whether the app was built for another processor than this computer's, and where the right one is.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { ArchitectureInfo } from "@ombrelay/types/desktop/updater";
import type { RunProgram } from "./install-agent.ts";
import { updaterManifestName } from "./release-files.ts";

type Needs = {
  platform: NodeJS.Platform;
  env: Environment;
  /** The processor that the app was built for, and the one that the operating system names. */
  arch: string;
  machine: string;
  version: string;
  artifactPrefix: string;
  /** Empty in a release build, which looks nothing up. */
  downloadBase: string;
  releaseUrl: string;
  fetchImpl: typeof fetch;
  run: RunProgram;
};

export async function resolveArchitectureInfo(needs: Needs): Promise<ArchitectureInfo> {
  const { platform, version, artifactPrefix, downloadBase, releaseUrl } = needs;
  const appArch = normalizeRuntimeArch(needs.arch);
  const systemArch = await resolveSystemArch(needs, appArch);
  // A system processor other than these two is not searched for: an x64 app on a `riscv64` machine
  // looks for x64.
  const wanted = systemArch === "arm64" || systemArch === "x64" ? systemArch : appArch;
  // `mismatch` below needs a file that was found, so differing processors alone don't raise it.
  // The usual name still fills `downloadUrl`, but nothing has confirmed that it exists.
  const found = downloadBase ? await findDownload(needs, wanted) : null;
  const { slug, arch, extension } = namePartsOf(platform, wanted);
  const usualName = `${artifactPrefix}-${slug}-${arch}-${version}.${extension}`;
  return {
    appArch,
    appArchLabel: archLabel(appArch),
    systemArch,
    systemArchLabel: archLabel(systemArch),
    mismatch: appArch !== systemArch && found !== null,
    platform: platform === "win32" ? "windows" : platform,
    version,
    downloadUrl: found ?? (downloadBase && `${downloadBase}/${usualName}`),
    releaseUrl,
  };
}

/**
 * Both sides of the comparison pass through here, so `aarch64` and `arm64` count as equal. Other
 * names are kept in lower case, and a blank one becomes "unknown".
 */
function normalizeRuntimeArch(value: string) {
  const arch = value.trim().toLowerCase();
  if (["arm64", "aarch64", "arm64e"].includes(arch)) return "arm64";
  if (["x64", "x86_64", "amd64"].includes(arch)) return "x64";
  return arch || "unknown";
}

const archLabel = (arch: string) => (arch === "arm64" ? "ARM" : arch === "x64" ? "Intel" : arch);

async function resolveSystemArch({ platform, env, machine, run }: Needs, appArch: string) {
  if (platform === "darwin" && appArch === "x64") {
    // A translated process is told that the machine is an Intel one.
    const answer = await run("/usr/sbin/sysctl", ["-in", "sysctl.proc_translated"]).catch(() => {});
    // A failed query leaves `answer` undefined, and the machine's own name decides.
    if (answer?.stdout.trim() === "1") return "arm64";
  }
  // Windows sets the first variable for a 32-bit process on a 64-bit system, where the second
  // names the process's architecture and not the computer's. So the first must win.
  const named =
    platform === "win32" ? env.PROCESSOR_ARCHITEW6432 || env.PROCESSOR_ARCHITECTURE : machine;
  return normalizeRuntimeArch(named || appArch);
}

function namePartsOf(platform: NodeJS.Platform, arch: string) {
  if (platform === "darwin") return { slug: "mac", arch, extension: "dmg" };
  if (platform === "win32") return { slug: "win", arch, extension: "exe" };
  return { slug: "linux", arch: arch === "x64" ? "x86_64" : arch, extension: "AppImage" };
}

/**
 * Any failure, from the network to a malformed address, ends in null, and the caller falls back to
 * the usual name.
 */
async function findDownload({ platform, downloadBase, fetchImpl }: Needs, wanted: string) {
  try {
    const response = await fetchImpl(`${downloadBase}/${updaterManifestName(platform, wanted)}`, {
      headers: { Accept: "text/yaml, text/plain, */*" },
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const { arch, extension } = namePartsOf(platform, wanted);
    // The dashes match a whole part of the name: `a-arm64-1.dmg` contains `-arm64-`.
    const urls = fileUrlsIn(await response.text()).filter((url) => url.includes(`-${arch}-`));
    const ending = (end: string) => urls.find((url) => url.endsWith(end));
    // The platform's own installer comes first, then a zip, then whatever is left for this
    // processor.
    const url = ending(`.${extension}`) ?? ending(".zip") ?? urls[0];
    if (!url) return null;
    // Without the slash after the base, a relative name would replace the last part of the base's
    // path.
    return /^https?:\/\//i.test(url) ? url : new URL(url, `${downloadBase}/`).href;
  } catch (error) {
    console.warn("[architecture] failed to resolve latest download URL", error);
    return null;
  }
}

/**
 * Reads only list entries that open with `url:`, not YAML in general. Trimming comes before the
 * quotes, because a carriage return left by the split would hide the closing one. The empty array
 * makes flatMap drop a line without an address.
 */
const fileUrlsIn = (manifest: string) =>
  manifest.split("\n").flatMap((line) => {
    const value = /^\s*-\s+url:(.*)/.exec(line)?.[1];
    return value?.trim().replace(/^["']|["']$/g, "") || [];
  });
