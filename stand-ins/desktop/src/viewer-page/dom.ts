type Properties<Tag extends keyof HTMLElementTagNameMap> = Partial<HTMLElementTagNameMap[Tag]>;

/** Makes an element. Texts become text nodes, so nothing that the app says is read as HTML. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties<Tag> = {},
  ...children: (Node | string | false | undefined)[]
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children.filter((child) => !!child).map((child) => child as Node | string));
  return made;
}

export const byId = (id: string) => document.getElementById(id)!;

export const button = (label: string, className: string, onclick: () => unknown) =>
  element("button", { type: "button", className, onclick }, label);

export const closeButton = (ariaLabel: string, onclick: () => unknown) =>
  Object.assign(button("✕", "close", onclick), { ariaLabel, title: ariaLabel });

/** Returns a function that calls `draw` only when its argument differs from the last one. */
export function whenChanged<Value>(draw: (value: Value) => void) {
  let last: string | undefined;
  return (value: Value) => {
    const text = JSON.stringify([value]);
    if (text === last) return;
    last = text;
    draw(value);
  };
}
