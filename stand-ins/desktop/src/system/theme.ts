/*
 * Holds the theme the app chose and whether the system is dark, and derives shouldUseDarkColors
 * from both: the system's value counts only while the source is "system". Each setter ignores an
 * unchanged value and otherwise announces it: `changed` is called at once, and "updated" is raised
 * in a later turn.
 */
import type { NativeTheme } from "electron";
import { raise } from "../api/events.ts";
import { apiEmitter } from "../api/objects.ts";
import type { Context } from "../context.ts";

/** The system's theme is the viewer's, and light without one. */
export function createTheme({ changed }: Context) {
  let source: NativeTheme["themeSource"] = "system";
  let isSystemDark = false;

  function announce() {
    setImmediate(() => raise(nativeTheme, "updated"));
    changed();
  }

  const nativeTheme = apiEmitter<NativeTheme>("nativeTheme", {
    get themeSource() {
      return source;
    },
    set themeSource(value) {
      if (!["system", "light", "dark"].includes(value)) {
        throw new TypeError(
          `The theme source must be "system", "light" or "dark", not "${value}".`,
        );
      }
      if (source === value) return;
      source = value;
      announce();
    },
    get shouldUseDarkColors() {
      return source === "system" ? isSystemDark : source === "dark";
    },
  });

  return {
    nativeTheme,
    setSystemDark(isDark: boolean) {
      if (isSystemDark === isDark) return;
      isSystemDark = isDark;
      announce();
    },
  };
}
