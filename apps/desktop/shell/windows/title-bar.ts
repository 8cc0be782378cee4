// The system's window buttons are arranged around the page's own title row.

const TITLEBAR_HEIGHT = 48;

/** The three round window buttons of macOS, in points. */
export const MAC_TRAFFIC_LIGHTS = { x: 20, size: 12, gap: 8 } as const;

// The face is the page's background at zero alpha: the page shows through, and Windows still
// derives the hover and pressed shades from the face's lightness.
const OVERLAY_COLORS = {
  light: { color: "rgba(251, 247, 242, 0)", symbolColor: "#6b5f63" },
  dark: { color: "rgba(28, 20, 24, 0)", symbolColor: "#978a90" },
};

export const macTrafficLightPosition = () => ({
  x: MAC_TRAFFIC_LIGHTS.x,
  y: (TITLEBAR_HEIGHT - MAC_TRAFFIC_LIGHTS.size) / 2,
});

/** Where the buttons end, and the page's own controls may begin. */
export const macTrafficLightsRight = () =>
  MAC_TRAFFIC_LIGHTS.x + 3 * MAC_TRAFFIC_LIGHTS.size + 2 * MAC_TRAFFIC_LIGHTS.gap;

export const windowsTitleBarOverlay = (dark: boolean) => ({
  ...OVERLAY_COLORS[dark ? "dark" : "light"],
  height: TITLEBAR_HEIGHT,
});
