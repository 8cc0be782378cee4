// Names that come from another computer. Windows can write the fewest.

const UNWRITABLE = /[<>:"|?*\x00-\x1f]/;
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

export const isWritableName = (name: string): boolean =>
  !UNWRITABLE.test(name) && !DEVICE.test(name);

/** The name, changed only where a system couldn't write it. It holds no slash and isn't "..". */
export function writableName(name: string): string {
  const written = name.replace(new RegExp(UNWRITABLE, "g"), "_").replace(/[. ]$/, "_");
  return DEVICE.test(written) ? `_${written}` : written;
}

/** A name in the full path that Windows wouldn't keep as it is, if there is one. */
export const unwritableIn = (path: string): string | undefined =>
  path
    .split(/[\\/]/)
    .slice(1)
    .find((name) => writableName(name) !== name);
