// The front window: one canvas for its page, and one for each view above it.
import type { Layer, ViewerScreen, WindowState } from "../remote/messages.ts";
import { byId, element } from "./dom.ts";

export type Stage = ReturnType<typeof createStage>;

export function createStage() {
  const [stage, holder] = [byId("stage"), byId("layers")];
  /** Kept while a window is behind, so that it shows at once when it comes back. */
  const canvases = new Map<number, HTMLCanvasElement>();
  let front: WindowState | undefined;
  let scale = 1;

  function canvasOf(pageId: number) {
    if (!canvases.has(pageId)) canvases.set(pageId, element("canvas"));
    return canvases.get(pageId)!;
  }

  /** The window is larger than the stage when it has a minimum size, or follows another viewer. */
  function fit() {
    const { width = 0, height = 0 } = front?.bounds ?? {};
    scale = Math.min(1, stage.clientWidth / width, stage.clientHeight / height);
    Object.assign(holder.style, { width: `${width}px`, height: `${height}px`, scale });
  }

  return {
    fit,
    canvasOf,
    show(windows: WindowState[]) {
      front = windows.find(({ focused }) => focused);
      const living = windows.flatMap(({ layers }) => layers.map(({ pageId }) => pageId));
      for (const pageId of canvases.keys()) if (!living.includes(pageId)) canvases.delete(pageId);
      const shown = (front?.layers ?? []).map(({ pageId, bounds: { x, y, width, height } }) => {
        const canvas = canvasOf(pageId);
        const place = { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
        Object.assign(canvas.style, place);
        return canvas;
      });
      holder.replaceChildren(...shown);
      fit();
    },
    async draw(pageId: number, picture: Blob) {
      const bitmap = await createImageBitmap(picture);
      const canvas = canvasOf(pageId);
      if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
      if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
      canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(bitmap);
    },
    /** The layer under the pointer, or the given one, and the pointer's place in it. */
    locate({ clientX, clientY }: MouseEvent, pageId?: number) {
      const corner = holder.getBoundingClientRect();
      const [x, y] = [(clientX - corner.x) / scale, (clientY - corner.y) / scale];
      const isUnder = ({ bounds: box }: Layer) =>
        x >= box.x && y >= box.y && x < box.x + box.width && y < box.y + box.height;
      const layer = front?.layers.findLast((it) => (pageId ? it.pageId === pageId : isUnder(it)));
      if (!layer) return undefined;
      return { pageId: layer.pageId, point: { x: x - layer.bounds.x, y: y - layer.bounds.y } };
    },
    screen: (): ViewerScreen => ({
      width: Math.max(1, stage.clientWidth),
      height: Math.max(1, stage.clientHeight),
      density: devicePixelRatio,
      isDark: matchMedia("(prefers-color-scheme: dark)").matches,
    }),
  };
}
