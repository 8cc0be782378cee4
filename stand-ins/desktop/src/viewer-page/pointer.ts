// The mouse, its wheel, and files that are dropped on the window.
import type { MouseInput } from "../remote/messages.ts";
import { byId } from "./dom.ts";
import { focusApp, modifiersOf } from "./keyboard.ts";
import { request, type Send } from "./link.ts";
import type { Stage } from "./stage.ts";

/**
 * Sends mouse, wheel and drop events to the app, in the coordinates of the page they belong to.
 * The stage finds that page and the point in it; an event that hits no page is not sent. Two
 * values link the mouse events: the page where a press began, which later events go to by default,
 * and the page last hovered, which is told when the pointer leaves it. Dropped files are uploaded
 * first, and the app then gets the resulting paths.
 */
const LINE_HEIGHT = 20;

export function forwardPointer(send: Send, stage: Stage) {
  const layers = byId("layers");
  /** A drag stays with the page it began on, wherever the pointer goes. */
  let pressed: number | undefined;
  let hovered: number | undefined;

  // Passing undefined as pageId also gives the pressed page, and without one the stage looks under
  // the pointer. The extra fields are spread last, so they can replace the computed point.
  function forward(type: MouseInput["type"], event: MouseEvent, pageId = pressed, more = {}) {
    const place = stage.locate(event, pageId);
    if (!place) return undefined;
    const { button, buttons, detail: clickCount } = event;
    const input = { type, button, buttons, clickCount, ...modifiersOf(event), ...place.point };
    send({ kind: "mouse", pageId: place.pageId, input: { ...input, ...more } });
    return place.pageId;
  }

  layers.addEventListener("mousedown", (event) => {
    event.preventDefault();
    const corner = byId("stage").getBoundingClientRect();
    byId("keyboard").style.translate = `${event.x - corner.x}px ${event.y - corner.y}px`;
    focusApp();
    pressed = forward("mouseDown", event);
  });
  addEventListener("mouseup", (event) => {
    if (pressed) forward("mouseUp", event);
    // With two buttons down, releasing one leaves the other in buttons, so the drag keeps its page
    // until the last is up.
    if (event.buttons === 0) pressed = undefined;
  });
  addEventListener("mousemove", (event) => {
    const isOnApp = pressed || event.target instanceof HTMLCanvasElement;
    const now = isOnApp ? forward("mouseMove", event) : undefined;
    // A move to outside the page ends its hover styles.
    if (hovered && hovered !== now) forward("mouseMove", event, hovered, { x: -1, y: -1 });
    hovered = now;
  });
  layers.addEventListener("contextmenu", (event) => event.preventDefault());
  layers.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      // Wheels may report lines instead of pixels: 3 lines become 60.
      const unit = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 1 : LINE_HEIGHT;
      const deltas = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit };
      forward("mouseWheel", event, undefined, deltas);
    },
    { passive: false },
  );
}

export function forwardDrops(send: Send, stage: Stage) {
  const mark = (isDropping: boolean) => byId("stage").classList.toggle("dropping", isDropping);
  addEventListener("dragover", (event) => {
    // Without this the browser would refuse the drop and no drop event would come.
    event.preventDefault();
    mark(true);
  });
  addEventListener("dragleave", () => mark(false));
  addEventListener("drop", async (event) => {
    event.preventDefault();
    mark(false);
    const { files = [], items = [] } = event.dataTransfer ?? {};
    if ([...items].some((item) => item.webkitGetAsEntry()?.isDirectory)) {
      throw new Error("A folder can't be dropped on the viewer. Choose it in the app's picker.");
    }
    const place = stage.locate(event);
    if (!place || files.length === 0) return;
    const upload = (body: File) => request<string>("dropped", body.name, { method: "POST", body });
    // The place was found before the uploads, so moving the pointer meanwhile doesn't matter.
    // Paths keep the order of the files, and one failed upload means that nothing is sent.
    send({ kind: "drop", ...place, paths: await Promise.all([...files].map(upload)) });
  });
}
