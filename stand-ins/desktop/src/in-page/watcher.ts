// Reports from inside every frame what the protocol has no event for. It lives in an isolated world.
// These functions run inside pages as source text, so they may use nothing from outside themselves.
import type { PageReport } from "../contents/reports.ts";

export function watch(post: (text: string) => void) {
  const report = (message: PageReport) => post(JSON.stringify(message));
  const last = new Map<string, string>();
  function reportChange(message: PageReport) {
    const text = JSON.stringify(message);
    if (last.get(message.kind) !== text) post(text);
    last.set(message.kind, text);
  }

  /** Runs `then` once the page's own listeners have had the event and left it alone. */
  function whenUnhandled(event: Event, then: () => void) {
    setTimeout(() => event.defaultPrevented || then());
  }
  const elementOf = (event: Event) => event.composedPath().find((node) => node instanceof Element);
  const isEditable = (element?: Element) => element?.matches(":read-write") ?? false;

  function readHead() {
    if (document.title) reportChange({ kind: "title", title: document.title });
    const links = document.querySelectorAll<HTMLLinkElement>("head link[rel~=icon]");
    if (links.length > 0) reportChange({ kind: "icons", urls: [...links].map(({ href }) => href) });
  }

  let watched: Document | undefined;
  function watchDocument() {
    if (watched === document) return;
    watched = document;
    // A native list of options is drawn outside the page, where the viewer can't see it. A caret
    // that blinks would send pictures of an idle page.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`@layer stand-in {
      select:not([multiple], [size]), ::picker(select) { appearance: base-select }
      ::picker(select) {
        padding: 4px; border: 1px solid #8884; border-radius: 8px; box-shadow: 0 4px 16px #0003;
      }
      select:open option { padding: 3px 8px; border-radius: 5px; outline: 0 }
      select:open option:focus { background: #8883 }
      ::picker-icon { font-size: 0.65em; align-self: center }
      :root { caret-animation: manual }
    }`);
    document.adoptedStyleSheets.push(sheet);
    if (window !== top || !document.head) return;
    const everything = { subtree: true, childList: true, characterData: true, attributes: true };
    new MutationObserver(readHead).observe(document.head, everything);
    readHead();
  }
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", watchDocument);
  else watchDocument();

  function cursorAt(element: Element, { clientX, clientY }: MouseEvent) {
    const { cursor, userSelect } = getComputedStyle(element);
    if (cursor !== "auto") return cursor.split(",").at(-1)!.trim();
    if (isEditable(element)) return "text";
    const range = document.createRange();
    const isOnText = [...element.childNodes].some((node) => {
      if (node.nodeType !== Node.TEXT_NODE) return false;
      range.selectNodeContents(node);
      return [...range.getClientRects()].some(
        (box) =>
          clientX >= box.left &&
          clientX <= box.right &&
          clientY >= box.top &&
          clientY <= box.bottom,
      );
    });
    return isOnText && userSelect !== "none" ? "text" : "default";
  }

  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ) => addEventListener(name, (event) => event.isTrusted && listener(event), true);

  listen("mouseover", () => last.delete("pointer"));
  listen("mousemove", (event) => {
    const element = elementOf(event);
    if (!element) return;
    const tooltip = element.closest("[title]")?.getAttribute("title") ?? "";
    reportChange({ kind: "pointer", cursor: cursorAt(element, event), tooltip });
  });

  listen("keydown", (event) => {
    const { key, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift } = event;
    if (!control && !meta && !alt && !/^F\d/.test(key)) return;
    const press = { key, control, meta, alt, shift };
    whenUnhandled(event, () => report({ kind: "unhandled-key", press }));
  });

  listen("contextmenu", (event) => {
    const element = elementOf(event);
    const image = element instanceof HTMLImageElement ? element : undefined;
    whenUnhandled(event, () =>
      report({
        kind: "context-menu",
        request: {
          point: window === top ? { x: event.clientX, y: event.clientY } : undefined,
          isEditable: isEditable(element),
          selectionText: String(getSelection() ?? ""),
          linkURL: element?.closest<HTMLAnchorElement>("a[href]")?.href ?? "",
          srcURL: image?.currentSrc ?? "",
          mediaType: image ? "image" : "none",
          menuSourceType: event.button === 2 ? "mouse" : "keyboard",
          canUndo: document.queryCommandEnabled("undo"),
          canRedo: document.queryCommandEnabled("redo"),
        },
      }),
    );
  });

  let filling: string | undefined;
  function onCopy(event: ClipboardEvent) {
    if (filling !== undefined) {
      event.clipboardData?.setData("text/plain", filling);
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    // Added now, this runs after the page's own listeners, which may have set other text.
    const readCopy = () => {
      const own = event.defaultPrevented;
      const text = own ? event.clipboardData?.getData("text/plain") : String(getSelection() ?? "");
      if (text) report({ kind: "copied", text });
    };
    addEventListener(event.type, readCopy, { once: true });
  }
  listen("copy", onCopy);
  listen("cut", onCopy);
  addEventListener("stand-in-clipboard-write", (event) => {
    // Any page can raise this event, so it counts only when a real copy would be allowed too.
    if (!navigator.userActivation.isActive) return;
    report({ kind: "copied", text: String((event as CustomEvent).detail) });
  });

  Object.assign(globalThis, {
    watchDocument,
    fillClipboard(text: string) {
      filling = text;
      document.execCommand("copy");
      filling = undefined;
    },
  });
}

/** Runs in the page's own world: `navigator.clipboard.writeText` raises no event by itself. */
export function announceClipboardWrites() {
  if (!navigator.clipboard) return;
  const { writeText } = Clipboard.prototype;
  Clipboard.prototype.writeText = async function (text) {
    await writeText.call(this, text);
    dispatchEvent(new CustomEvent("stand-in-clipboard-write", { detail: String(text) }));
  };
}
