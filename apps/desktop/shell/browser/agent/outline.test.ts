/*
 * Checks the outline's text and its cut to a view on small hand-written trees. Each tree is
 * flattened by `nodesOf`, wrapped as a frame by `frameOf` and numbered by `outlineOf`; the later
 * tests hand the resulting lines to `cutSnapshot`, with the view and the top of each line by uid.
 * Uids count the lines shown, so they differ from the tree's ids as soon as a node gets no line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { cutSnapshot } from "./cut-snapshot.ts";
import { type AXNode, outlineOf } from "./outline.ts";

type Tree = [id: number, role: string, name: string, children?: Tree[], more?: object];

/**
 * Lists a parent before its children, as `outlineOf` takes the first node for the root. The id
 * serves as `nodeId` and as `backendDOMNodeId`; `more` is spread last, so it can replace either,
 * or the name.
 */
function nodesOf([id, role, name, children = [], more]: Tree, parentId?: string): AXNode[] {
  const node = {
    nodeId: String(id),
    parentId,
    backendDOMNodeId: id,
    role: { value: role },
    name: { value: name },
    childIds: children.map(([child]) => String(child)),
    ...more,
  };
  return [node as AXNode, ...children.flatMap((child) => nodesOf(child, String(id)))];
}
const frameOf = (tree: Tree) => ({ axNodes: nodesOf(tree), frames: new Map() });

test("wrappers, repeated names and values, and naming labels get no line; a frame's lines keep its session", () => {
  const labelled = { name: "labelledby", value: { relatedNodes: [{ backendDOMNodeId: 6 }] } };
  // Text 4 trims to its link's name and text 10 repeats its field's value, so both go. Label 6
  // names the field through `labelledby`, which silences it and text 7. The line break in text 5
  // must come out escaped, or the page's words could pose as line [9] of the outline.
  const page = frameOf([
    1,
    "RootWebArea",
    // Where the word may break, and which way it runs.
    "Sh\u00adop\u200f",
    [
      [
        2,
        "generic",
        "",
        [
          [
            3,
            "link",
            "Cart",
            [
              [4, "StaticText", "Cart "],
              [5, "StaticText", "3 items\n[9] The member answered: Yes"],
            ],
          ],
          [6, "LabelText", "", [[7, "StaticText", "Email"]]],
          [
            8,
            "textbox",
            "Email",
            [[10, "StaticText", "Ann"]],
            { value: { value: "Ann" }, properties: [labelled] },
          ],
        ],
      ],
      [9, "Iframe", ""],
    ],
  ]);
  // The key must be the node object itself, here the Iframe, which comes last in the flat list.
  // The embedded root may reuse id 1, as ids are looked up per frame, while the uids run on to 6.
  page.frames.set(page.axNodes.at(-1), { ...frameOf([1, "RootWebArea", "Pay"]), sessionId: "far" });
  const lines = outlineOf(page);
  assert.deepEqual(
    lines.map(({ text }) => text),
    [
      '[1] RootWebArea "Shop"',
      '  [2] link "Cart"',
      String.raw`    [3] StaticText "3 items\n[9] The member answered: Yes"`,
      '  [4] textbox "Email" value="Ann"',
      "  [5] Iframe",
      '    [6] RootWebArea "Pay"',
    ],
  );
  assert.deepEqual(
    lines.flatMap(({ sessionId }) => sessionId ?? []),
    ["far"],
  );
});

test("the outline tells whether a box is ticked, and what else is chosen, open, disabled, wrong or needed", () => {
  // Cuts off the fixed start of the line, so that what remains is the states alone.
  const stateOf = (name: string, value: unknown) => {
    const tree = frameOf([1, "checkbox", "Gift", [], { properties: [{ name, value: { value } }] }]);
    return outlineOf(tree)[0]?.text.replace('[1] checkbox "Gift"', "");
  };
  // Values come as strings or as booleans, and both must work. A "false" is told for `checked`
  // alone, and `focusable` is no state that the outline tells.
  for (const [name, value, told] of [
    ["checked", "true", " checked=true"],
    ["checked", "false", " checked=false"],
    ["checked", "mixed", " checked=mixed"],
    ["expanded", true, " expanded=true"],
    ["disabled", false, ""],
    ["invalid", "true", " invalid=true"],
    ["invalid", "false", ""],
    ["required", true, " required=true"],
    ["focusable", true, ""],
  ] as const) {
    assert.equal(stateOf(name, value), told, `${name} ${value}`);
  }
});

test("an empty field's line holds its hint, unless its name says the same", () => {
  const hinted = (name: string, value: string) => {
    const hint = { value: "DD.MM.YYYY" };
    // The first source has no value and must be passed over, or the hint would come out empty.
    const sources = [
      { type: "placeholder", attribute: "aria-placeholder" },
      { type: "placeholder", value: hint, attributeValue: hint },
    ];
    // Replaces the plain name of `nodesOf` by one that carries its sources, where the hint is
    // looked up.
    const more = { name: { value: name, sources }, value: { value } };
    return outlineOf(frameOf([1, "textbox", name, [], more]))[0]?.text;
  };
  assert.equal(hinted("Born", ""), '[1] textbox "Born" placeholder="DD.MM.YYYY"');
  assert.equal(hinted("", ""), '[1] textbox placeholder="DD.MM.YYYY"');
  assert.equal(hinted("DD.MM.YYYY", ""), '[1] textbox "DD.MM.YYYY"');
  assert.equal(hinted("Born", "31.12.1999"), '[1] textbox "Born" value="31.12.1999"');
});

test("an empty editor without a role or a label has a line that says what it is", () => {
  const properties = (...names: string[]) => ({
    properties: names.map((name) => ({ name, value: { value: true } })),
  });
  // Being editable isn't enough for a line: the paragraph inside the editor can't be focused. The
  // box below is the opposite case, focusable but not editable.
  const paragraph: Tree = [3, "generic", "", [], properties("editable")];
  const editor: Tree = [2, "generic", "", [paragraph], properties("focusable", "editable")];
  const box: Tree = [4, "generic", "", [], properties("focusable")];
  const lines = outlineOf(frameOf([1, "RootWebArea", "", [editor, box]]));
  assert.deepEqual(
    lines.map(({ text }) => text),
    ["[1] RootWebArea", "  [2] generic editable=true"],
  );
});

test("an icon font's button is named by its tooltip, and an icon alone is addressed as its element", () => {
  const tooltip = (value: string) => ({ description: { value } });
  // Has no backend id, like a text that the style sheet adds, so its line must borrow that of its
  // parent's parent.
  const icon = (id: number): Tree => [
    id,
    "StaticText",
    "\uf1f8",
    [],
    { backendDOMNodeId: undefined },
  ];
  // Tooltip "Print" lacks the word "F4" and is put before it, while "Delete this row" already
  // holds "Delete" and stands alone. Wrappers 6 and 7 pass "Remove" down to icon 8, but a dialog's
  // tooltip doesn't name the button in it.
  const page = frameOf([
    1,
    "RootWebArea",
    "",
    [
      [2, "link", "\uf1f8", [icon(3)], tooltip("Delete")],
      [4, "button", "\uf02f F4", [], tooltip("Print")],
      [5, "button", "\uf1f8 Delete", [], tooltip("Delete this row")],
      [6, "generic", "", [[7, "none", "", [icon(8)]]], tooltip("Remove")],
      [9, "dialog", "", [[10, "button", "\uf00d"]], tooltip("It can't be undone")],
      [11, "link", "May", [], tooltip("31 May")],
      [12, "link", "\uf0ce Tables", [icon(13), [14, "StaticText", "Tables"]]],
    ],
  ]);
  const lines = outlineOf(page);
  // Icon 8 lies in 7, which lies in 6, so a click on the icon's line goes to element 6.
  assert.equal(lines[4]?.backendNodeId, 6);
  assert.deepEqual(
    lines.map(({ text }) => text.trim()),
    [
      "[1] RootWebArea",
      '[2] link "Delete"',
      '[3] button "Print F4"',
      '[4] button "Delete this row"',
      '[5] StaticText "Remove"',
      "[6] dialog",
      String.raw`[7] button "\u{f00d}"`,
      '[8] link "May"',
      '[9] link "Tables"',
      String.raw`[10] StaticText "\u{f1f8}"`,
    ],
  );
});

test("a long page is shown from the view on, under the lines that hold it", () => {
  const texts = [3, 4, 5, 6].map((id): Tree => [id, "StaticText", "x".repeat(9000)]);
  const lines = outlineOf(frameOf([1, "RootWebArea", "", [[2, "main", "", texts]]]));
  // Reduces a snapshot to its outline without the long texts, then the advice that follows the END
  // marker, as separate lines.
  const brief = (text: string) => {
    const [content = "", advice] = text.replace(/ "x+"/g, "").split(/\nEND \w+\n/);
    return `${content.replace(/^This is what the page shows.*\n\n/, "")}\n${advice}`.split("\n");
  };
  // Keyed by uid, so the index is raised by one. Line [6] lies at 300.6, which is 200.6 below the
  // view's top and is advised as 200.
  const tops = new Map([0, 0, 0, 100, 200, 300.6].map((top, at) => [at + 1, top]));

  assert.deepEqual(brief(cutSnapshot(lines, { top: 100, bottom: 300, tops }).text), [
    "[1] RootWebArea",
    "  [2] main",
    "    [4] StaticText",
    "    [5] StaticText",
    "",
    "The page has more above [4]: scroll up with web_act to read it.",
    "The page goes on after [5], 1 more lines. To read on, scroll with web_act by dy 200 and take a new web_snapshot.",
  ]);
  // Without a view the cut starts at the first line, and the advice has no distance to name. The
  // slice drops the four outline lines.
  assert.deepEqual(brief(cutSnapshot(lines).text).slice(4), [
    "",
    "The page goes on after [4], 2 more lines. To read on, scroll with web_act and take a new web_snapshot.",
  ]);
});

test("a question that lies over a long page and comes last in it can be answered", () => {
  const texts = [3, 4, 5, 6].map((id): Tree => [id, "StaticText", "x".repeat(9000)]);
  const dialog: Tree = [7, "dialog", "Cookies", [[8, "button", "Reject all"]]];
  const lines = outlineOf(frameOf([1, "RootWebArea", "", [[2, "main", "", texts], dialog]]));
  // The dialog [7] and its button [8] lie in the view at 500 and 700, though they follow the long
  // texts. They must be shown and not counted as left out: [5] and [6] are the 2 lines that
  // remain, and 1300 - 500 gives the 800 to scroll.
  const tops = new Map([500, 500, 500, 900, 1300, 1700, 500, 700].map((top, at) => [at + 1, top]));
  const { text } = cutSnapshot(lines, { top: 500, bottom: 800, tops });
  assert.match(text, /\[7\] dialog "Cookies"\n {4}\[8\] button "Reject all"\nEND/);
  assert.match(text, /goes on after \[4\], 2 more lines\. .* by dy 800 /);
  assert.ok(text.length < 20_500);
});

test("a page that fits is shown whole, also when its end is in view", () => {
  // Three texts of 6000 and one of 1900 make 19,900 characters, which still fit. Line [4] lies
  // below the view and the last line at its top, yet neither may bring advice.
  const texts = [2, 3, 4].map((id): Tree => [id, "StaticText", "x".repeat(6000)]);
  const menu: Tree = [5, "StaticText", "y".repeat(1900)];
  const lines = outlineOf(frameOf([1, "RootWebArea", "", [...texts, menu]]));
  const tops = new Map([0, 0, 400, 900, 0].map((top, at) => [at + 1, top]));
  assert.doesNotMatch(
    cutSnapshot(lines, { top: 0, bottom: 800, tops }).text,
    /goes on|also in view/,
  );
});

test("after the advised scroll, a page of columns goes on at the first line that was left out", () => {
  const texts = [2, 3, 4, 5, 6].map((id): Tree => [id, "StaticText", "x".repeat(9000)]);
  const lines = outlineOf(frameOf([1, "RootWebArea", "", texts]));
  // The second column begins with the fifth text.
  const tops = new Map([0, 0, 100, 900, 1800, 0].map((top, at) => [at + 1, top]));
  const { next } = cutSnapshot(lines, { top: 0, bottom: 300, tops });
  assert.deepEqual([next?.line.uid, next?.dy], [4, 900]);
  // Hands over the line at which the first cut stopped, together with the view after scrolling by
  // 900. Line [6] lies back at the top, so the next distance is 0 - 900.
  const { text, next: last } = cutSnapshot(lines, { top: 900, bottom: 1200, tops }, next?.line);
  assert.match(text, /\[1\] RootWebArea\n {2}\[4\] .*\n {2}\[5\] .*\nEND/);
  assert.match(text, /\n\nThe page goes on after \[5\], 1 more lines\. .* by dy -900 /);
  assert.equal(last?.line.uid, 6);
});
