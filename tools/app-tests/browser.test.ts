// The built-in browser on the real Chromium: the agent's verbs, hostile pages, and the member's panel.
import assert from "node:assert/strict";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { after, describe, type TestContext, test } from "node:test";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { PanelTab } from "@ombrelay/types/desktop/browser";
import { waitFor } from "desktop-stand-in";
import { createBrowserCaller, uidOf } from "./browser-caller.ts";
import { numbered, startSite } from "./browser-site.ts";
import { startApp } from "./start-app.ts";

/**
 * Drives one running app and one local site, both shared by the tests below. Agents call the
 * browser's verbs through the server's route, while the member's part is played through the app's
 * page, the bridge and the control object; the list of tabs shows what both sides did. An agent
 * has a chat id of its own, which keeps its tabs apart from other tests. Tests on the member
 * restart the app, change policy and sign out, and the last one ends the app, so their order
 * matters.
 */
type Agent = ReturnType<typeof createBrowserCaller>;

const app = await startApp();
const site = await startSite();
after(site.stop);

const { items, activeId } = await app.server<{
  items: { scratchPath?: string }[];
  activeId: string;
}>("GET /workspaces");
/**
 * The callers made from this folder share one directory beneath it, whatever their chat. Files
 * that one test downloads are still there in the next, so tests that check exact file names need
 * names that no earlier test has used.
 */
const scratchRoot = dirname(items.find(({ scratchPath }) => scratchPath)!.scratchPath!);
/**
 * Enter in the field adds a checkbox labelled with the typed text, and ticking it changes the
 * title to Ticked. Both effects can be read from a snapshot, the title in its first line.
 */
const TODO = `<title>Tasks</title><input aria-label="New task"><ul></ul><script>
  document.querySelector("input").onkeydown = ({ key, target }) => key !== "Enter" ||
    document.querySelector("ul").insertAdjacentHTML("beforeend", '<li><label><input type="checkbox" onchange="document.title = \\'Ticked\\'">' + target.value);
</script>`;

/** The agent of a chat of its own, whose tabs are closed after the test. */
async function newAgent(t: TestContext, chat: string = crypto.randomUUID()) {
  // Registered before a tab exists, so the chat's tabs are closed even if the test fails halfway.
  t.after(() => app.callBridge("browser.closeChatTabs", chat));
  return createBrowserCaller(await app.serverInfo(), scratchRoot, chat);
}

const listTabs = () => app.callBridge<PanelTab[]>("browser.listTabs");

async function pictureSize(agent: Agent) {
  // A PNG begins with 8 bytes of signature, then 4 for the length and 4 for the name of its header
  // chunk. The width therefore starts at byte 16 and the height at byte 20, both big-endian.
  const png = Buffer.from((await agent.call("screenshot")).png, "base64");
  return [png.readUInt32BE(16), png.readUInt32BE(20)];
}

/** The view of the page at that address, once it lies in the app's window. */
const shownView = (url: string) =>
  waitFor(`the view of ${url}`, async () => {
    const [window] = await app.control.windows();
    // Compares the end of the address, so a full address works as well as "overlay.html". Looks in
    // the first window alone, and undefined makes waitFor try again.
    return window?.layers.find((layer) => layer.url.endsWith(url));
  });

/** A notice may come with a later answer than that of the verb that caused it. */
async function untilTold(agent: Agent, answer: string, notice: RegExp) {
  let told = answer;
  // Every further answer is added to what was told before, so a notice isn't lost if it came
  // earlier than the one being looked at. The pattern must not have the g flag, since test would
  // then start at its last match.
  await waitFor(String(notice), async () => notice.test((told += `\n${await agent.act("wait")}`)));
  return told;
}

/** Scrolls as each snapshot advises, and returns the words that were found on the way. */
async function readToEnd(agent: Agent, words: RegExp) {
  // A set, because neighbouring snapshots may show the same lines. Its size thus counts different
  // marks, and a part that scrolling skipped is missing from the count.
  const read = new Set<string>();
  for (;;) {
    const snapshot = await agent.text("snapshot");
    assert.ok(snapshot.length < 20_500);
    // The walk starts at the top and follows the advice. Something unread above would mean that
    // the last scroll went too far.
    assert.doesNotMatch(snapshot, /has more above/);
    // The pattern needs the g flag, without which matchAll throws.
    for (const [found] of snapshot.matchAll(words)) read.add(found);
    // The distance is optional. Advice "by dy 640" gives the number 640; without a number, dy
    // stays undefined, drops out of the JSON, and the verb scrolls by its own default. A snapshot
    // without advice ends the loop.
    const advice = /To read on, scroll with web_act(?: by dy (-?\d+))?/.exec(snapshot);
    if (!advice) return read;
    const scrolled = await agent.act("scroll", { dy: advice[1] && Number(advice[1]) });
    assert.match(scrolled, /^Scrolled|Take a new web_snapshot to read on\.$/);
  }
}

/** The agent of a new chat reads the page. The end of its turn gives the tab to the member. */
async function browseInChat(t: TestContext, url: string) {
  await app.newChat();
  // The prompt spells out the steps: the agent opens the page and then takes a snapshot, whose
  // text must come back in the answer.
  assert.match(await app.ask(`browse ${url} then call web_snapshot`), /RootWebArea/);
  const { pageId, bounds } = await shownView(url);
  // Without an argument this waits for the width that the view had when it was found, so
  // hasWidth() means the member's panel and hasWidth(1280) the agent's full size. It resolves to
  // true, which one test compares.
  const hasWidth = (width = bounds.width) =>
    waitFor(
      `${width} px`,
      async () => (await app.control.evaluate(pageId, "innerWidth")) === width,
    );
  await hasWidth();
  // The new caller takes over the chat id of the tab that the app's own agent opened. It therefore
  // works in that same tab rather than in a new one.
  const { chatId } = (await listTabs()).find((tab) => tab.url === url)!;
  return { agent: await newAgent(t, chatId!), pageId, hasWidth };
}

async function chooseInMenu(row: string) {
  const overlay = await waitFor("the menu", () =>
    app.context.pages().find((page) => page.url().endsWith("overlay.html")),
  );
  // The overlay's page may exist before it is shown, so finding it isn't enough: the row is
  // clicked once the overlay lies in the window.
  await shownView("overlay.html");
  await overlay.getByRole("menuitem", { name: row }).click();
}

describe("the agent's verbs", () => {
  test("fill, press and click work in a tab that nobody sees, also in a frame of another site", async (t) => {
    const agent = await newAgent(t);
    const framed = site.page(
      `<button onclick="this.textContent = 'Paid'">Pay</button>`,
      site.otherSite,
    );
    await agent.visit(
      site.page(`${TODO}<p style="height: 150px"></p><iframe src="${framed}"></iframe>`),
    );

    assert.match(await agent.fill("New task", "tea"), /^Filled \[\d+\] "New task"$/);
    assert.equal(await agent.act("press", { key: "Enter" }), "Pressed Enter.");
    assert.match(await agent.click('checkbox "tea"'), /^Clicked \[\d+\] "tea"$/);
    await agent.click('button "Pay"');
    // The title Ticked proves that typing, Enter and the tick all worked, since the checkbox
    // exists only after Enter. The s flag lets the match run on over many lines to the button in
    // the frame.
    assert.match(await agent.text("snapshot"), /^\[1\] RootWebArea "Ticked"\n.*button "Paid"/ms);
    // A tab that is not in the window still has a full page size, which the picture must show.
    assert.deepEqual(await pictureSize(agent), [1280, 800]);
  });

  test("after a click, the agent can give the new page's address as a source, without a password", async (t) => {
    const agent = await newAgent(t);
    const article = site.page("<h1>Abstract</h1>");
    // Puts a name and password into the address that is visited. The link inside the page keeps
    // its plain address, which the later snapshot must repeat.
    await agent.visit(site.page(`<a href="${article}">Peat</a>`).replace("//", "//ann:secret@"));
    assert.doesNotMatch(await agent.text("snapshot"), /secret/);
    await agent.click('link "Peat"');
    await agent.act("wait", { text: "Abstract" });
    const told = await agent.text("snapshot");
    // Compares a whole line, so an address with anything added to it, such as the password, would
    // not pass.
    assert.ok(told.split("\n").includes(`The page's address: ${article}`), told);
  });

  test("a frame's element under something of the page around it isn't clicked", async (t) => {
    const agent = await newAgent(t);
    const button = `<button onclick="this.textContent = 'Paid'">Pay</button>`;
    // Runs once with the innermost page on the same site and once on the other. The button lies
    // two frames deep, and the outer frame has a margin and padding, so a click must add up the
    // offsets of both frames to hit it.
    for (const origin of [site.address, site.otherSite]) {
      const middle = site.page(`<iframe src="${site.page(button, origin)}"></iframe>`);
      const framed = `<iframe src="${middle}" style="margin-top: 200px; padding: 30px"></iframe>`;
      const cover = `<b style="position: fixed; inset: 0" onclick="this.remove()">We use cookies</b>`;
      await agent.visit(site.page(framed + cover));
      // The cover belongs to the outermost page, which the button's own frame knows nothing of.
      // Clicking the cover removes it, after which the same click must go through.
      await assert.rejects(agent.click('button "Pay"'), /it is covered by <b> "We use cookies"\.$/);
      await agent.click('"We use cookies"');
      await agent.click('button "Pay"');
      await agent.uid('button "Paid"');

      const header = `<b style="position: fixed; inset: 0 0 auto; height: 300px">Menu</b>`;
      const far = `<div style="height: 1500px"></div>`;
      await agent.visit(site.page(header + far + framed + far));
      // The outer frame starts about 1700 px down, so after scrolling by 1600 it stands roughly
      // 100 px below the view's top, under the fixed header of 300 px. The click has to bring the
      // button out from there first.
      await agent.act("scroll", { dy: 1600 });
      await agent.click('button "Pay"');
      await agent.uid('button "Paid"');
    }
  });

  test("what can't be done is refused with a sentence, and what the page did is told", async (t) => {
    const agent = await newAgent(t);
    // Must come before the first visit, while this chat has no tab.
    await assert.rejects(agent.text("snapshot"), /has no browser tab yet/);
    await agent.visit(
      site.page(`<button disabled>Off</button> <input type="date" aria-label="Day">
        <input aria-label="Code" oninput="this.value = this.value.toUpperCase()">
        <select aria-label="Size"><option>Small<option value="l">Very  large</select>
        <button onclick="null.x">Broken</button><button onclick="throw 'no'.repeat(1e5)">Wordy</button>
        <button onclick="showSaveFilePicker().catch(() => {})">Save as</button>
        <b role="slider" aria-label="Budget" tabindex="0">|</b>
        <div style="position: relative"><p role="listbox" style="position: absolute; height: 0; width: 0; overflow: hidden; margin: 0"><b role="option" aria-label="By car">c</b></p><i>By train</i></div>
        <p style="position: relative"><button>Under</button><b style="position: absolute; inset: 0">We use  cookies</b>`),
    );
    // The page is open but hasn't been read, so even a number that would exist is refused. The
    // next line takes the first snapshot.
    await assert.rejects(agent.text("click", { uid: 1 }), /Take a web_snapshot of this tab first/);
    const uid = await agent.uid('"Size"');
    // Pairs of a call and the sentence that it must be refused with. The calls are functions, so
    // each starts in its turn and its rejection is caught. The names toString and constructor are
    // ones that plain objects inherit: a lookup without a check for own keys would find something
    // there instead of refusing.
    for (const [refused, sentence] of [
      [() => agent.click('"Off"'), /"Off": it is disabled\.$/],
      [() => agent.click('"Under"'), /it is covered by <b> "We use cookies"\.$/],
      [() => agent.click('"By car"'), /covered by <i> "By train", and never shown itself: click/],
      [() => agent.fill('"By train"', "5"), /it cannot take text\. Nothing was typed/],
      [() => agent.fill('"Budget"', "5"), /it cannot take text: click it, then press ArrowRight/],
      [
        () => agent.fill('"Day"', "31.12.2026"),
        /it takes a value such as 2026-12-31\. Nothing was typed\.$/,
      ],
      [
        () => agent.act("select", { uid, option: "large" }),
        /Its options are "Very large", "Small"\. Nothing/,
      ],
      [() => agent.text("click", { uid: "tea" }), /There is no uid tea in the last snapshot/],
      [() => agent.text("fill", { uid: 1, value: "5" }), /\[1\] is the whole page\. Name the uid/],
      [() => agent.act("press", { key: "toString" }), /There is no key toString to press/],
      [
        () => agent.act("constructor"),
        /has no action constructor\. Use scroll, .* dialog or show\.$/,
      ],
      [() => agent.call("toString"), /has no verb toString\.$/],
      [() => agent.act("wait", { text: "tea", seconds: 0.1 }), /"tea" did not appear after 0.1 s/],
    ] as const) {
      await assert.rejects(refused, sentence);
    }
    // The page turns the typed "ab" into "AB". That isn't a refusal, but the answer must tell the
    // agent what the field really holds.
    assert.match(await agent.fill('"Code"', "ab"), /, but it now holds "AB"\.$/);
    assert.match(
      await agent.act("select", { uid, option: "l" }),
      /^Chose "Very large" in \[\d+\] "Size"$/,
    );
    assert.match(await agent.click('"Broken"'), /\nThe page threw: Uncaught TypeError: .*null/);
    // The thrown text has 200,000 characters, so the answer has to cut it.
    assert.ok((await agent.click('"Wordy"')).length < 5000);
    assert.match(
      await agent.click('"Save as"'),
      /\n.* only the member can choose: show them the tab/,
    );

    // Such a page's body has no height.
    const layers = `<style>body { overflow: hidden } div { position: absolute; inset: 0 }</style>`;
    await agent.visit(site.page(`${layers}<div><button>Save</button></div><div>Sure?</div>`));
    // The two layers fill the view and the later one lies on top, so the button is covered
    // although it is in sight for the page's outline.
    await assert.rejects(agent.click('"Save"'), /it is covered by <div> "Sure\?"\.$/);

    for (const url of ["file:///etc/passwd", "javascript:alert(1)", "http://127.0.0.1:1"]) {
      // A pattern given to rejects is tested against the error as text, which is why it can begin
      // with "Error:". A local file, a script address and a port without a server must all be
      // refused this way.
      await assert.rejects(agent.text("navigate", { url }), /^Error: The page could not be loaded/);
    }
  });

  test("a date, a time, a colour and a slider are filled as a member picks them, and a text with odd blanks is found", async (t) => {
    const agent = await newAgent(t);
    // Frameworks watch the element's own property, and ignore a change that they saw made there.
    await agent.visit(
      site.page(`<input type="date" aria-label="Day"><input type="time" aria-label="Hour">
        <input type="color" aria-label="Paint"><input type="range" max="2000" aria-label="Price">
        <input aria-label="Code"><p></p><script>
        for (const field of document.querySelectorAll("input")) {
          let seen = "";
          Object.defineProperty(field, "value", { set: (value) => (seen = value), get() {
            return Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").get.call(this);
          } });
          field.onchange = () => field.value !== seen && document.querySelector("p").append(field.value + "\u00a0€ ");
        }</script>`),
    );
    assert.match(await agent.fill('"Day"', "2026-12-31"), /^Filled \[\d+\] "Day"$/);
    assert.match(await agent.fill('"Hour"', "14:30"), /"Hour"$/);
    // The field itself stores colours in small letters, so the answer tells the value that it
    // holds instead of the one that was given.
    assert.match(await agent.fill('"Paint"', "#FF8800"), /holds "#ff8800"\.$/);
    // The slider goes from 0 to 2000, so 2001 is refused, with the middle of the range as the
    // example. A refused value must leave no trace: the final text has 1499 directly after the
    // colour.
    await assert.rejects(agent.fill('"Price"', "2001"), /it takes a value such as 1000\. Nothing/);
    assert.match(await agent.fill('"Price"', "1499"), /"Price"$/);
    // Filled with 4, then 2 is pressed, which gives 42 only if the caret stands behind the filled
    // text. Enter then makes the text field report its change.
    await agent.fill('"Code"', "4");
    assert.equal(await agent.act("press", { key: "2" }), "Pressed 2.");
    await agent.act("press", { key: "Enter" });
    // The page adds a value only if the native value differs from what its own property was last
    // set to, so a fill through that property would be missing here. It writes a no-break space
    // before each €, which the search has to treat like a plain blank.
    await agent.act("wait", { text: "2026-12-31 € 14:30 € #ff8800 € 1499 € 42 €", seconds: 5 });
  });

  test("a site gets what was filled also where it keeps a field's value by the keys", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<input aria-label="Amount" value="50"><button>Pay</button><script>
        const [field, button] = document.querySelectorAll("input, button");
        let kept = field.value;
        field.onkeydown = ({ keyCode }) => keyCode !== 46 || (field.value = "");
        field.onkeyup = () => (kept = field.value);
        field.onblur = () => (field.value = kept);
        button.onclick = () => (document.title = "Paid <" + field.value + ">");</script>`),
    );
    // The page remembers the value at each keyup and puts the remembered one back at blur. A fill
    // without key events would therefore end as the old 50. It also empties the field at keydown
    // with code 46, so the dot in 1234.50 must not arrive with that code. The empty amount checks
    // that clearing is remembered, too.
    for (const amount of ["1234.50", ""]) {
      assert.match(await agent.fill('textbox "Amount"', amount), /^Filled \[\d+\] "Amount"$/);
      await agent.click('button "Pay"');
      await agent.uid(`"Paid <${amount}>"`);
    }
  });

  test("typing stops when the focus leaves the field, and the agent hears how far it came", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(
        `<input aria-label="First" oninput="this.nextSibling.focus()"><input aria-label="Second">`,
      ),
    );
    // The first character moves the focus to the second field. The answer must own up to the
    // single "1" that arrived.
    assert.match(
      await agent.fill('"First"', "123"),
      /"First" only with "1", as the focus then left it$/,
    );
    // The remaining "23" must not have gone into the field that now has the focus.
    assert.doesNotMatch(await agent.text("snapshot"), /"Second" value/);
  });

  test("a code's field may go once the code is complete", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<input aria-label="Code" oninput="this.value.length === 6 && this.remove()">`),
    );
    // The sixth character makes the page remove the field. The check after typing then finds no
    // field to read, which must still count as filled.
    assert.match(await agent.fill('"Code"', "123456"), /^Filled \[\d+\] "Code"$/);
  });

  test("a click in a list of several choices makes one or takes it back, and keeps the others", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<select multiple onchange="document.title = [...this.selectedOptions].map(({ text }) => text)">
        <option selected>design<option>sales<option disabled>closed</select>`),
    );
    // The title lists the chosen options. Clicking "sales" adds it to "design", which was selected
    // from the start; clicking "design" then takes that back and leaves "sales".
    for (const [option, chosen] of [
      ["sales", "design,sales"],
      ["design", "sales"],
    ]) {
      await agent.click(`option "${option}"`);
      await agent.uid(`RootWebArea "${chosen}"`);
    }
    await assert.rejects(agent.click('option "closed"'), /it is disabled\.$/);
  });

  test("of a list's options with the same text, the one is chosen that the uid names", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<select onchange="document.title = this.value"><optgroup label="Monday"><option value="Mo">11:00</optgroup>
        <optgroup label="Tuesday"><option value="Tu">11:00<option value="noon">12:00</optgroup>
        <option value="1">2<option value="2">1</select>`),
    );
    // Two options read 11:00, and a search by words would find Monday's first. Tuesday's stands
    // directly before 12:00 in the snapshot, so its uid is one lower. The title shows the chosen
    // value, here Tu.
    const uid = (await agent.uid('"12:00"')) - 1;
    await agent.act("select", { uid, option: "11:00" });
    await agent.uid('RootWebArea "Tu"');
    // Its own value is the text of another.
    await agent.act("select", { uid: await agent.uid('option "2"'), option: "1" });
    // The uid names the option with the text 2, whose value is 1. Asked for "1", the verb must
    // prefer the option whose text is 1 over that value. The title shows that option's value,
    // which is 2.
    await agent.uid('RootWebArea "2"');
  });

  test("a text isn't called gone while a component or a frame shows it", async (t) => {
    const agent = await newAgent(t);
    const framed = site.page("<p>Loading your bills", site.otherSite);
    await agent.visit(
      site.page(`<div></div><iframe srcdoc="<p>Loading your mail"></iframe><iframe src="${framed}"></iframe><script>
        document.querySelector("div").attachShadow({ mode: "open" }).innerHTML =
          "Loading your orders<p hidden>Loading your past";</script>`),
    );
    // The texts lie in a component's shadow root, a frame with inline content, a frame of the
    // other site, and a hidden paragraph of the component. The hidden one counts as gone.
    for (const [what, isShown] of [
      ["orders", true],
      ["mail", true],
      ["bills", true],
      ["past", false],
    ]) {
      const wanted = { text: `Loading your ${what}`, until: "textGone", seconds: 0.1 };
      // A wait that runs out rejects. Turning the error into text lets one line check both
      // outcomes.
      const told = await agent.act("wait", wanted).catch(String);
      assert.match(told, isShown ? /was still on the page/ : /is gone\.$/);
    }
  });

  test("filling a code editor replaces its whole text, though its field holds only what was typed last", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<pre style="position: absolute; inset: 0">port=80</pre><textarea aria-label="Code">0</textarea><script>
        const [text, field] = document.querySelectorAll("pre, textarea");
        field.onkeydown = ({ key, ctrlKey, metaKey }) => key === "a" && (ctrlKey || metaKey) && text.replaceChildren();
        field.oninput = () => {
          text.textContent += field.value;
          field.value = "";
        };</script>`),
    );
    // The page clears its shown text at the select-all key and adds whatever the field receives.
    // Without that key the result would be "port=80port=8080", and without replacing the field's
    // own 0 there would be a stray 0 in front.
    assert.match(await agent.fill('textbox "Code"', "port=8080"), /"Code"$/);
    assert.match(await agent.text("snapshot"), /StaticText "port=8080"/);
  });

  test("filling replaces the text of editors that draw it or keep its selection themselves", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<div role="textbox" aria-label="Drawn" tabindex="0"></div>
        <div role="textbox" aria-label="Kept" contenteditable>old</div><div contenteditable><p>old</p></div><script>
        const [drawn, kept] = document.querySelectorAll("div");
        const held = (drawn.editContext = new EditContext({ text: "old" }));
        drawn.onkeydown = ({ key, ctrlKey, metaKey }) => key === "a" && (ctrlKey || metaKey) && held.updateSelection(0, held.text.length);
        let selected = "";
        document.onselectionchange = () => (selected = String(getSelection()));
        kept.onbeforeinput = (event) => {
          event.preventDefault();
          kept.textContent = event.data + kept.textContent.replace(selected, "");
        };</script>`),
    );
    // The first editor has no text in the document, just an edit context that reacts to the
    // select-all key. The second removes what it last heard was selected and puts the new text in
    // front, so "old" would stay if the text came before the page had heard of the selection.
    for (const name of ["Drawn", "Kept"]) {
      assert.match(await agent.fill(`textbox "${name}"`, "new"), /^Filled \[\d+\] "\w+"$/);
    }
    // Without a role, a label and a text.
    const letter = "Dear Ann,\n\nthe  tea is here.\n\nBo";
    // Must follow the loop: "Kept" holds "new" by now, so the nameless editor is the one that
    // still shows "old". Having no label, it is named with empty quotes in the answer.
    assert.match(await agent.fill('value="old" editable', letter), /^Filled \[\d+\] ""$/);
    await agent.act("press", { key: "7" });
    // The pressed 7 lands behind Bo, so the caret is left at the end of a text of several lines.
    assert.match(await agent.text("snapshot"), /Dear Ann.*"Bo7"/s);
  });

  test("several lines become blocks in a block editor, and are typed where a paste would lose them", async (t) => {
    const agent = await newAgent(t);
    const field = (text: string) =>
      `<section role="textbox" aria-label="Block" contenteditable>${text}</section>`;
    await agent.visit(
      site.page(`${["one", "two", "three", "chat"].map(field).join("")}
        <blockquote>${field("quote")}${field("by")}</blockquote><h1>${field("title")}${field("date")}</h1>
        <div onpaste="event.target.textContent = 'joined'; return false">${field("note")}</div>
        <div onpaste="event.target.innerText = 'Tidy\\nb'; return false">${field("tidy")}</div><script>
        document.onpaste = (event) => {
          const field = event.target;
          if (field.innerText.trim() || !field.nextElementSibling?.matches("section")) return;
          event.preventDefault();
          for (const line of event.clipboardData.getData("text/plain").split("\\n")) {
            field.before(field.cloneNode());
            field.previousSibling.textContent = line;
          }
          if (!field.closest("blockquote")) field.remove();
        };</script>`),
    );
    // The page's paste handler makes a block of each line, but only in an emptied field that has
    // another section next to it. "two" thus becomes two blocks and its own field goes. "chat" has
    // a quotation next to it and keeps both lines. "note" sits in a box that replaces a paste with
    // "joined", so its lines have to be typed after all.
    for (const block of ["two", "chat", "title", "note"]) {
      assert.match(await agent.fill(`"${block}"`, `${block} a\nb`), /^Filled \[\d+\] "Block"$/);
    }
    // For these two the wording of the answer isn't checked, just what the page holds afterwards.
    // In the quotation the pasted field itself stays behind empty, and the last box changes a
    // paste to its own text.
    for (const block of ["quote", "tidy"]) await agent.fill(`"${block}"`, `${block} a\nb`);
    // Takes the text between the quotes after value= on each line of the snapshot. Line breaks
    // inside a value are written there as a backslash and an n, hence the raw string in the
    // comparison.
    const held = (await agent.text("snapshot")).match(/(?<=value=").*(?=")/g);
    assert.equal(
      held?.join("|"),
      String.raw`one|two a|b|three|chat a\nb|quote a|b|\n|by|title a\nb|date|note a\nb|Tidy\nb`,
    );
  });

  test("a click reaches what wraps, what is taller than the view and what a header or its label hides", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<body style="margin-top: 60px"><p style="width: 300px"><img style="width: 240px" alt=""> <a href="#wraps">less this link</a>
        <label><input type="checkbox" style="position: absolute; clip: rect(0, 0, 0, 0)" onchange="location = '#hidden'">Agree</label>
        <b style="position: relative"><label for="one">★</label><label for="two">★★</label>
          <input type="radio" id="one" class="star"><input type="radio" id="two" class="star" onchange="location = '#stars'">
          <style>.star { position: absolute; left: 0; top: 0; opacity: 0; z-index: -1 }</style></b>
        <label onmousedown="location = '#drawn'"><input type="checkbox" style="position: absolute; z-index: -1" onclick="return false">Drawn</label>
        <label><input type="checkbox" style="position: absolute; clip: rect(0, 0, 0, 0)" onchange="location = '#agreed'"><a href="#terms">Terms</a></label>
        <b style="position: relative"><label for="dot" onmousedown="location = event.target === this ? '#middle' : '#edge'">Half<i class="dot" style="z-index: 1"></i></label>
          <input type="radio" id="dot" class="dot"><style>.dot { position: absolute; left: -1px; top: 9px; width: 1px; height: 1px; margin: 0 }</style></b>
        <input type="radio" aria-label="Far" style="position: absolute; left: -9999px" onchange="location = '#far'">
        <span onmousedown="location = '#role'"><label for="role">Role</label><input id="role" style="pointer-events: none"></span>
        <i><a href="#off" style="pointer-events: none">Next</a></i>
        <div role="button" aria-label="Tall" style="height: 3000px" onclick="location = '#tall'"></div>
        <button onclick="location = '#under'" style="height: 60px">Under</button><p style="height: 3000px">
        <header style="position: fixed; top: 0; width: 100%; height: 50px; background: white">Shop</header>
        <script>scrollTo(0, document.querySelector("button").offsetTop)</script>`),
    );
    // Each element answers by setting its own hash, so a click that lands elsewhere gives a wrong
    // hash or none. "Under" comes first, while the page still stands where its script scrolled it:
    // the button is 60 px high and the header covers 50 of them. For "Half", the hash is #middle
    // only if the label itself was hit and not the dot at its edge.
    for (const [words, hash] of [
      ['"Under"', "#under"],
      ["less this link", "#wraps"],
      ['"Agree"', "#hidden"],
      ['radio "★★"', "#stars"],
      ['"Drawn"', "#drawn"],
      ['"Terms"', "#agreed"],
      ['"Half"', "#middle"],
      ['"Far"', "#far"],
      ['textbox "Role"', "#role"],
      ['"Tall"', "#tall"],
    ] as const) {
      await agent.click(words);
      // The hash reaches the list of tabs a moment after the click, so it is waited for.
      await waitFor(hash, async () => (await listTabs()).some(({ url }) => url.endsWith(hash)));
    }
    // The link lets the pointer through, so the element around it would receive the click. That
    // must be refused, not reported as a click on the link.
    await assert.rejects(agent.click('link "Next"'), /it is covered by <i> "Next"\.$/);
    const uid = await agent.uid('"Tall"');
    await agent.text("navigate", { url: site.page(TODO) });
    // The number was read on the page before. It must not be applied to whatever element the new
    // page has.
    await assert.rejects(agent.text("click", { uid }), /no longer on the page/);
  });

  test("a click on an open folder opens no entry in it, also where the folder is taller than the view", async (t) => {
    const agent = await newAgent(t);
    const entries = (count: number) =>
      `<ul role="group">${'<li role="treeitem">Letter'.repeat(count)}</ul>`;
    // Three entries fit into the view and 99 do not. With the long list, the middle of the
    // folder's own box lies on one of its entries.
    for (const count of [3, 99]) {
      await agent.visit(
        site.page(`<ul role="tree"><li role="treeitem"><i></i><b>Letters</b>${entries(count)}</ul><script>
          onclick = ({ target }) => (document.title = "Opened " + target.textContent)</script>`),
      );
      await agent.act("scroll");
      await agent.click('treeitem "Letters"');
      // The title repeats the text of the element that was hit. The folder's label gives
      // "Letters", an entry "Letter", and the whole folder a much longer text, so the closing
      // quote in the pattern matters.
      await agent.uid('"Opened Letters"');
    }
  });

  test("a click on something that holds a button presses that neither at its side nor in its middle", async (t) => {
    const agent = await newAgent(t);
    // The box is 400 px wide. With the button at 0 the middle is free and the box itself is hit.
    // With the button at 190 it covers the middle, so the click must move to the word Tea, which
    // is a b element.
    for (const [left, clicked] of [
      [0, "div"],
      [190, "b"],
    ] as const) {
      await agent.visit(
        site.page(`<div role="combobox" aria-label="Drink" style="position: relative; width: 400px">
          <button style="position: absolute; left: ${left}px">×</button><i aria-hidden="true">icon</i> <b>Tea</b></div>
          <script>onclick = ({ target }) => (document.title = "Clicked " + target.localName)</script>`),
      );
      await agent.click('combobox "Drink"');
      await agent.uid(`"Clicked ${clicked}"`);
    }
  });

  test("a click reaches a component's button, whose words are the page's, unless something covers it", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<x-button>Save</x-button><x-button><b>Send</b></x-button><x-form>Pay</x-form>
        <p style="position: relative"><x-button>Under</x-button><i style="position: absolute; inset: 0">Cookies</i><script>
        const define = (name, html) => customElements.define(name, class extends HTMLElement {
          connectedCallback() { this.attachShadow({ mode: "open" }).innerHTML = html; }
        });
        define("x-button", '<button onclick="document.title += getRootNode().host.innerText || 1"><slot></slot></button>');
        define("x-form", "<x-button><slot></slot></x-button>");
        define("x-busy", "<style>:host { position: relative } :host::after { position: absolute; inset: 0; content: '' }</style><button>Wait</button>");</script>
        <x-busy></x-busy>`),
    );
    // The words belong to the outer page, while the button that shows them is inside the
    // component. "Pay" passes through two components, one within the other.
    for (const words of ["Save", "Send", "Pay"]) await agent.click(`button "${words}"`);
    await assert.rejects(agent.click('button "Under"'), /it is covered by <i> "Cookies"/);
    // What covers this button is a pseudo-element of its own component, which can't be named
    // itself, so the refusal names the component.
    await assert.rejects(agent.click('button "Wait"'), /it is covered by <x-busy>/);
    // The title collects one entry for each button press. In the nested case the inner component
    // holds just a slot and no text of its own, so it adds 1. "SaveSend1" thus shows one press
    // each, and none from the covered buttons.
    assert.match(await agent.text("snapshot"), /RootWebArea "SaveSend1"/);
  });

  test("a click lasts long enough for a page that listens for the release a moment after the press", async (t) => {
    const agent = await newAgent(t);
    const listen = "addEventListener('mouseup', () => (this.textContent = 'Opened'))";
    await agent.visit(
      site.page(`<button onmousedown="setTimeout(() => ${listen}, 20)">Planning</button>`),
    );
    // The page starts to listen for the release 20 ms after the press. A release that follows at
    // once would come before the listener and leave the button as it was.
    await agent.click('button "Planning"');
    await agent.uid('button "Opened"');
  });

  test("a click hits a button that moves as the field above it loses the focus", async (t) => {
    const agent = await newAgent(t);
    const check = "document.querySelector('p').hidden = this.value";
    await agent.visit(
      site.page(`<input aria-label="Name" onblur="${check}"><p style="height: 90px">Please enter a name</p>
        <button onclick="this.textContent = 'Joined'">Join</button>`),
    );
    await agent.fill("Name", "Ann");
    // Pressing takes the focus from the field, whose handler then hides the 90 px paragraph, and
    // the button jumps up by that height. If press and release fell on different elements, the
    // button would get no click.
    await agent.click('button "Join"');
    await agent.uid('button "Joined"');
  });

  test("a click on a list that opens below the pointer chooses nothing in it", async (t) => {
    const agent = await newAgent(t);
    const open = "document.querySelector('ul').hidden = false";
    await agent.visit(
      site.page(`<div role="combobox" aria-label="Size" tabindex="0" onmousedown="${open}">Any
        <ul hidden onmouseup="document.title = 'Chosen'"><li>Small<li>Medium<li>Large</ul></div>`),
    );
    await agent.click('combobox "Size"');
    // The list appears at the press, below the pointer, and chooses at a release. The click must
    // open it without its release landing there; the next line checks that it did open.
    assert.doesNotMatch(await agent.text("snapshot"), /Chosen/);
    await agent.uid('"Large"');
  });

  test("parallel calls on one tab each reach their own element", async (t) => {
    const agent = await newAgent(t);
    const names = ["Name", "Town", "Street"];
    const fields = names.map((name) => `<input aria-label="${name}">`);
    await agent.visit(
      site.page(`${fields.join("")}<button onclick="this.textContent = 'Sent'">Send`),
    );
    // One snapshot gives all the numbers, so the calls below don't depend on each other's order.
    const before = await agent.text("snapshot");
    // Started together without waiting. The focus is shared by the whole tab, so the text for one
    // field would end up in another if the fills overlapped. The snapshot among them must not make
    // the earlier numbers invalid.
    await Promise.all([
      ...names.map((name) => agent.text("fill", { uid: uidOf(before, name), value: `my ${name}` })),
      agent.text("click", { uid: uidOf(before, "Send") }),
      agent.call("screenshot"),
      agent.text("snapshot"),
    ]);
    const after = await agent.text("snapshot");
    // uidOf throws if no line holds these words, so calling it is the check.
    for (const name of names) uidOf(after, `textbox "${name}" value="my ${name}"`);
    uidOf(after, 'button "Sent"');
  });

  test("following each snapshot's advice reads long pages and columns with nothing left out", async (t) => {
    const agent = await newAgent(t);
    // Marks look like "Part.0.", with the filler words in front. More filler makes the paragraphs
    // taller, so columns side by side end at different heights.
    const column = (name: string, count: number, words: number) =>
      `<div style="flex: 1">${numbered(count, `<p>${"word ".repeat(words)}${name}`)}</div>`;
    // These links lie above the page's top, where no scrolling can reach them. They must not keep
    // the advice to scroll going.
    const skip = '<a href="#" style="position: absolute; top: -40px">Skip</a>'.repeat(3);
    for (const [html, count] of [
      [`${skip}<nav style="position: fixed; top: 0">Menu</nav>${column("Part", 600, 25)}`, 600],
      [column("Article", 150, 80) + column("Teaser", 60, 10), 210],
      [column("News", 100, 10) + column("Sport", 100, 20) + column("Town", 100, 40), 300],
    ] as const) {
      await agent.visit(site.page(`<main style="display: flex">${html}</main>`));
      // The count covers all columns of a page: 150 and 60 give 210. The pattern wants a capital
      // letter and a number between dots, so filler and menu words aren't counted.
      assert.equal((await readToEnd(agent, /[A-Z]\w+\.\d+\./g)).size, count);
    }
  });

  test("the same reads past long menus, lists and fields, a long text file, what frames hold, and a page of too many elements for an outline", async (t) => {
    const agent = await newAgent(t);
    // The numbered text is in a frame that scrolls by itself, once from each of the two sites.
    const framed = (origin: string) => {
      const address = site.page(numbered(1000, "<p>"), origin);
      return site.page(
        `<h1>App</h1><iframe src="${address}" style="width: 100%; height: 80vh"></iframe>`,
      );
    };
    // None of it moves when the page is scrolled.
    const aside = `<nav style="position: fixed; right: 0; height: 90vh; overflow: auto">${'<p><a href="#">Chapter</a>'.repeat(1000)}</nav>
      <select>${"<option>Time zone".repeat(1000)}</select><textarea>${"A line of text\n".repeat(2000)}</textarea>`;
    // The count of /log must equal the number of lines that the site sends there. The other pages
    // state their count next to it. Menus and filler have no number between dots, so they don't
    // add to the result.
    for (const [url, count] of [
      [site.page(`${aside}${numbered(1000, "<p>")}`), 1000],
      [site.page(`<select>${numbered(1000, "<option>")}</select>`), 1000],
      [framed(site.address), 1000],
      [framed(site.otherSite), 1000],
      [`${site.address}/log`, 3000],
      [site.page(numbered(31_000, "<p>")), 31_000],
      [site.page(`<main style="height: 90vh; overflow: auto">${numbered(31_000, "<p>")}`), 31_000],
    ] as const) {
      await agent.visit(url);
      assert.equal((await readToEnd(agent, /\.\d+\./g)).size, count);
    }
  });

  test("scrolling moves the innermost part in the middle of the view that still can, also in components", async (t) => {
    const agent = await newAgent(t);
    const text = '<div style="height: 3000px"></div>';
    const define = `<script>customElements.define("x-page", class extends HTMLElement {
      connectedCallback() { this.attachShadow({ mode: "open" }).innerHTML = this.title; } })</script>`;
    const box = (inside: string) => `<div style='height: 100vh; overflow: auto'>${inside}</div>`;
    // The box of 400 px covers the middle of a view of 800. A first scroll moves it by its own
    // height, 400. The second asks for 5000 but gets 2200, because its 3000 px of content end
    // there. The box can't move any further, so the third scrolls the page by 800.
    for (const [html, ...answers] of [
      [
        `<pre style="margin: 200px 0; height: 400px; overflow: auto">${text}</pre>${text}`,
        /^Scrolled 400 px down, to 400 of/,
        /^Scrolled 2200 px down/,
        /^Scrolled 800 px down/,
      ],
      [`<x-page title="${box("<slot></slot>")}">${text}</x-page>${define}`, /^Scrolled 800 px/],
      [
        `<x-page title="${box("<div style='height: 3000px'></div>")}"></x-page>${define}`,
        /^Scrolled 800/,
      ],
    ] as const) {
      await agent.visit(site.page(`<body style="margin: 0">${html}`));
      for (const [at, answer] of answers.entries()) {
        // Just the second scroll of a case asks for a distance; the others use the default. The
        // component cases have one answer and so never ask.
        assert.match(await agent.act("scroll", at === 1 ? { dy: 5000 } : {}), answer);
      }
    }
  });

  test("at a page's end, the agent hears of a table that draws only the rows in sight, and how to read on", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(
      site.page(`<div style="height: 100px; overflow: auto"><p style="height: 5000px; margin: 0"></p></div><script>
        const [table, rows] = document.querySelectorAll("div, p");
        const draw = () => (rows.innerHTML = '<b style="position: relative; top: ' + table.scrollTop + 'px">Row ' + (table.scrollTop > 0 ? 9 : 1));
        table.onscroll = draw;
        draw();</script>`),
    );
    // The page itself has nothing to scroll, but the box does. The answer must not let the agent
    // believe that it has seen everything.
    assert.match(await agent.act("scroll"), /at its end\. A part of it.* press PageDown\.$/);
    // The key press that was advised goes to what has the focus or was clicked last, so a row of
    // the table is clicked first. The page draws "Row 9" once the table has moved.
    await agent.click("Row 1");
    await agent.act("press", { key: "PageDown" });
    await agent.act("wait", { text: "Row 9" });
    assert.match(await agent.act("scroll", { dy: -100 }), /at its top\.$/);
  });

  test("a dialog holds the tab until the agent answers it, and goes to the member at the turn's end", async (t) => {
    const agent = await newAgent(t);
    const tabId = await agent.visit(
      site.page(`<button onclick="document.title = confirm('Sure?')">Delete</button>`),
    );
    // The click answers although the page's script is still held by the question, and the notice
    // comes with it.
    assert.match(
      await agent.click("Delete"),
      /^Clicked .*\nThe page waits on its confirm "Sure\?"/,
    );
    await assert.rejects(agent.act("close"), /waits on its confirm/);
    // Accepting makes confirm return true, which the button's handler writes into the title.
    assert.equal(await agent.act("dialog", { accept: true }), 'Accepted the confirm "Sure?".');
    assert.match(await agent.text("snapshot"), /RootWebArea "true"/);

    // The second question comes while the tab is placed in the app's window. Ending the turn hands
    // the open question to the member as a message box, whose text is the site's host with port,
    // an empty line and the question.
    await app.callBridge("browser.show", { x: 0, y: 0, width: 300, height: 300 }, tabId);
    assert.match(await agent.click("Delete"), /waits on its confirm/);
    await agent.endTurn();
    await waitFor("the member's box", async () =>
      (await app.control.shown()).some(
        (box) =>
          box.kind === "message-box" && box.message === `${new URL(site.address).host}\n\nSure?`,
      ),
    );
  });

  test("the agent's answer to a dialog comes with what the page says next", async (t) => {
    const agent = await newAgent(t);
    const ask = "alert(confirm('Delete?') ? 'Not allowed' : 'Kept')";
    await agent.visit(site.page(`<button onclick="${ask}">Delete</button>`));
    // The page's alert depends on the answer: true leads to "Not allowed", false to "Kept". Both
    // must come with the answer to the confirm, without another call.
    for (const [accept, next] of [
      [true, "Not allowed"],
      [false, "Kept"],
    ] as const) {
      await agent.click("Delete");
      const answer = await agent.act("dialog", { accept });
      assert.match(answer, new RegExp(`the confirm "Delete\\?"\\.\nThe page .* alert "${next}"`));
      // The alert has to be answered as well, or the next round's click would find the tab held.
      assert.match(await agent.act("dialog", { accept: true }), /^Accepted the alert "[^"]+"\.$/);
    }
  });

  test("the agent's OK in a page's dialog lets that page open a window, as its click does", async (t) => {
    const agent = await newAgent(t);
    const [offer, invoice] = [site.page("<h1>Offer</h1>"), site.page("<h1>Invoice</h1>")];
    // Opening the first window uses up the click's activation in Chromium. The second is opened
    // after the question, so it depends on the OK counting as an action of its own.
    const opening = `window.open('${offer}'); if (confirm('Invoice, too?')) window.open('${invoice}')`;
    const tab_id = await agent.visit(site.page(`<button onclick="${opening}">Print</button>`));
    const clicked = await agent.click("Print");
    // The click has opened a pop-up in another tab, so the one with the question is named.
    const answered = await agent.act("dialog", { tab_id, accept: true });
    await untilTold(agent, clicked + answered, new RegExp(`pop-up opened .*${invoice}`));
  });

  test("the agent hears where the file was saved after its OK to a download", async (t) => {
    const agent = await newAgent(t);
    for (const download of ["location =", "window.open"]) {
      // The address answers after two seconds and then as a file called prices.csv. The save
      // therefore can't be known when the question is answered, unless the verb waits for it. It
      // is tried in the same tab and through a new window.
      const go = `if (confirm('Download?')) ${download}('/slow?name=prices.csv')`;
      await agent.visit(site.page(`<button onclick="${go}">Prices</button>`));
      await agent.click("Prices");
      const answered = await agent.act("dialog", { accept: true });
      // On a busy computer the download may begin only after the answer.
      await untilTold(agent, answered, /Download saved: /);
    }
  });

  test("chats keep to their own tabs, and a seventh tab closes the least recently used", async (t) => {
    const [one, other] = [await newAgent(t), await newAgent(t)];
    const opener = site.page(
      `<button onclick="window.open('${site.page("<h1>Pop-up</h1>")}')">More</button>`,
    );
    const [tab_id] = await Promise.all([one.visit(opener), other.visit(site.page(TODO))]);
    await assert.rejects(other.text("snapshot", { tab_id }), /belongs to another chat/);
    // This tab is opened by the member's side under the same chat id. The chat alone doesn't make
    // it the agent's, so reading it is refused.
    const { tabId } = await app.callBridge<{ tabId: string }>("browser.createTab", opener, one.id);
    await assert.rejects(one.text("snapshot", { tab_id: tabId }), /is the member's own/);

    const uid = await one.uid("More");
    const answers: string[] = [];
    for (let count = 0; count < 6; count += 1) {
      // The opener is named in each round, because a pop-up would otherwise become the tab that
      // the click goes to. Clicking also keeps the opener recently used.
      answers.push(await untilTold(one, await one.text("click", { tab_id, uid }), /pop-up opened/));
    }
    const opened = [...answers.join().matchAll(/A pop-up opened in browser tab (\S+)/g)].map(
      ([, id]) => id,
    );
    assert.equal(opened.length, 6);
    // The opener and six pop-ups make seven tabs. The opener was used last by each click, so the
    // first pop-up is the one that had to go, while the sixth can still be read.
    assert.match(answers.join(), new RegExp(`Browser tab ${opened[0]} \\(.*\\) was closed`));
    assert.match(await one.act("wait", { tab_id: opened[5], text: "Pop-up" }), /is on the page/);
  });

  test("when the tab that the agent works in closes, its next input doesn't go into another page", async (t) => {
    const agent = await newAgent(t);
    const diary = site.page(`<input aria-label="Mood">`);
    const first = await agent.visit(
      site.page(`<input aria-label="Amount"><a href="${diary}" target="_blank">Diary</a>`),
    );
    await agent.click("Diary");
    // Read in the new tab that the link opened, so the number belongs to the diary's field.
    const uid = await agent.uid("Mood");
    const { id } = (await listTabs()).find(({ url }) => url === diary)!;
    await app.callBridge("browser.closeTab", id);
    const isClosed = /tab that you read last has been closed, so nothing was done/;
    // Without a named tab, the text and the key must not fall through to the first page, where the
    // same number is a field as well.
    await assert.rejects(agent.text("fill", { uid, value: "happy" }), isClosed);
    await assert.rejects(agent.act("press", { key: "Enter" }), isClosed);
    const named = { tab_id: first, uid, value: "5" };
    // Naming the first tab makes it the current one again. The number also fits there, as both
    // pages start with one field. After that, a fill without a tab works.
    assert.match(await agent.text("fill", named), /^Filled \[\d+\] "Amount"$/);
    assert.match(await agent.fill("Amount", "7"), /^Filled/);
  });

  test("a page that comes slowly isn't taken for the failed one before it", async (t) => {
    const agent = await newAgent(t);
    await agent.call("open", { url: "http://127.0.0.1:1" }).catch(() => {});
    // Shows that the failure is really on record before the slow page is opened.
    await assert.rejects(agent.act("wait"), /could not be loaded/);
    await agent.call("open", { url: `${site.address}/slow` });
    // The slow page takes longer than the open call waits, so the wait starts while it is still
    // loading. It must wait for this page and not repeat the earlier failure.
    assert.equal(await agent.act("wait", { seconds: 30 }), "The page has loaded.");
    assert.match(await agent.text("snapshot"), /Here at last/);
  });

  test("Stop ends a load that hangs; a tab that closes or crashes meanwhile gives a sentence", async (t) => {
    const agent = await newAgent(t);
    const url = site.page(TODO);
    const tabId = await agent.visit(url);
    const hasStatus = (status: string) =>
      waitFor(
        status,
        async () => (await listTabs()).find(({ id }) => id === tabId)?.status === status,
      );
    const never = { url: `${site.address}/never` };

    const stop = new AbortController();
    const stopped = agent.call("navigate", never, stop.signal).catch(() => {});
    // The abort must hit a load that has begun, so the status is awaited first.
    await hasStatus("loading");
    stop.abort();
    // After the abort the tab is ready again with its old page, as the site never answered and
    // nothing replaced it.
    await Promise.all([stopped, hasStatus("ready")]);
    assert.match(await agent.text("snapshot"), /New task/);

    const layers = (await app.control.windows()).flatMap((window) => window.layers);
    await app.control.crashPage(layers.find((layer) => layer.url === url)!.pageId);
    await hasStatus("crashed");
    await assert.rejects(agent.text("snapshot"), /crashed\. Load it again with web_navigate/);
    // A crashed tab can be used again: the same navigation loads the page into it.
    assert.equal(await agent.text("navigate", { url }), `Navigated to: ${url}\nTitle: Tasks`);

    // The expectation is set up before the tab is closed, so the rejection has a handler when it
    // comes. It is awaited after the closing.
    const closed = assert.rejects(agent.call("navigate", never), /That browser tab is closed/);
    await hasStatus("loading");
    await app.callBridge("browser.closeTab", tabId);
    await closed;
  });
});

describe("a tab belongs to its chat", () => {
  const tabAt = async (url: string) => (await listTabs()).find((tab) => tab.url === url);

  test("also a sub-agent's, which comes forward in the window with that chat and goes on in it", async (t) => {
    await app.newChat();
    await app.invoke("__openAppWindow");
    // Until the second window exists the entry is undefined, which makes waitFor look again.
    const second = await waitFor("a second window", () => app.windows()[1]);
    t.after(() => second.close());
    await second.getByRole("textbox", { name: "Message" }).waitFor();

    const url = site.page("<title>Found</title><button>Buy</button>");
    // A prompt within a prompt: this one is for the sub-agent, which opens the page and shows its
    // tab. The main agent passes it on through the task tool.
    const prompt = `browse ${url} then call web_act with ${JSON.stringify({ action: "show" })}`;
    const task = { agent: "general", description: "Look", prompt };
    await app.ask(`call task with ${JSON.stringify(task)}`);
    await app.page.getByRole("tab", { name: "Found" }).waitFor();
    // Counting doesn't wait, so it comes after the tab has shown up in the first window. Earlier,
    // it would find none in either window and prove nothing.
    assert.equal(await second.getByRole("tab", { name: "Found" }).count(), 0);
    // The main agent reads the page that its sub-agent opened, so the tab went over to the chat.
    assert.match(await app.ask("call web_snapshot"), /button "Buy"/);

    await app.callBridge("browser.closeChatTabs", (await tabAt(url))!.chatId);
    assert.equal(await tabAt(url), undefined);
  });

  test("or to its scheduled run, with which it ends", async () => {
    const url = site.page("<title>News</title>");
    const { item } = await app.server<{ item: { id: string } }>("POST /scheduled-tasks", {
      name: "News",
      // Long enough for its tab to be noticed.
      prompt: `browse ${url} then call web_act with {"action": "wait", "text": "rain", "seconds": 3}`,
      model: { providerID: "brivane", modelID: "zur-5.3-flash" },
      folder: activeId,
      schedule: { kind: "daily", time: "05:00", timezone: "UTC" },
    });
    // Started by hand, so the daily time in the schedule doesn't matter. The prompt waits three
    // seconds for a word that the page lacks, which keeps the run and its tab alive long enough to
    // be seen.
    await app.server(`POST /scheduled-tasks/${item.id}/run`);
    await waitFor("the run's tab", () => tabAt(url));
    await waitFor("its end", async () => !(await tabAt(url)));
  });
});

describe("downloads and hostile pages", () => {
  test("files that the agent asks for are saved in its scratch folder under free names", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(site.page(`<a href="/file?name=../x">Odd</a>`));
    const told = await untilTold(agent, await agent.click("Odd"), /Download saved/);
    // The site offers the name "../x". Taken as it is, that would save the file one folder higher,
    // so the folder of the saved path is compared.
    assert.equal(dirname(/Download saved: (.*)/.exec(told)![1]!), agent.directory);

    // The same address is loaded twice. The first file takes the plain name, so the second gets a
    // number and doesn't overwrite it; reading the first afterwards shows its content unchanged.
    for (const name of ["manual.pdf", "manual (2).pdf"]) {
      const answer = await agent.text("navigate", { url: `${site.address}/manual.pdf` });
      const [stayed, saved, handOver] = answer.split("\n");
      assert.equal(stayed, "The address is a file, so the tab stayed on its page.");
      assert.equal(saved, `Download saved: ${join(agent.directory, name)}`);
      assert.match(handOver ?? "", /the member doesn't look/);
    }
    assert.equal(await readFile(join(agent.directory, "manual.pdf"), "utf8"), "%PDF-1.4");

    // The site sends without end and gives no length, so the limit has to be applied to what has
    // arrived. The part that was received must be gone as well.
    const endless = await agent.text("navigate", { url: `${site.address}/endless?name=big.bin` });
    assert.match(endless, /Did not download big\.bin: it is larger than 100 MB\.$/);
    assert.ok(!(await readdir(agent.directory)).includes("big.bin"));
  });

  test("a page that opens things by itself gets one download and nothing else", async (t) => {
    const agent = await newAgent(t);
    // Four times, 150 ms apart, the script tries a pop-up, a mail address and a download without a
    // click. "Done" comes a second after the last round, so late downloads have time to show up
    // before the checks.
    const url = site.page(`<body><script>(async () => {
      for (let count = 0; count < 4; count++) {
        await new Promise((resolve) => setTimeout(resolve, 150));
        open("/page/0");
        location = "mailto:ann@example.com";
        Object.assign(document.createElement("a"), { href: "/file?name=loop.txt", download: "" }).click();
      }
      setTimeout(() => document.body.append("Done"), 1000);
    })()</script>`);
    const { notice } = await agent.call("open", { url });
    // Notices may come with the opening or with the wait, so both texts are searched.
    const told = `${notice}\n${await agent.act("wait", { text: "Done", seconds: 30 })}`;

    assert.match(told, /tried to open a (pop-up|mail window) .* so it was refused/);
    assert.match(told, /Did not download .*loop\.txt.* on its own/);
    // Looks for names that begin with "loop", so a second download under a numbered name would be
    // found, too.
    const saved = (await readdir(agent.directory)).filter((name) => name.startsWith("loop"));
    assert.deepEqual(saved, ["loop.txt"]);
    assert.equal((await listTabs()).filter(({ chatId }) => chatId === agent.id).length, 1);
    assert.doesNotMatch(JSON.stringify(await app.control.shown()), /mailto:/);
  });
});

describe("the member", () => {
  test("sees the agent's tab shrunk, takes it with a click, and the agent still hits", async (t) => {
    const url = site.page(
      `<button style="margin: 300px 0 0 900px" onclick="this.textContent = 'Hit'">Far</button>`,
    );
    const { agent, pageId, hasWidth } = await browseInChat(t, url);
    await agent.text("snapshot");
    // Reading is enough to give the page the agent's width, while the member sees it in their
    // narrower panel.
    await hasWidth(1280);
    assert.deepEqual(await pictureSize(agent), [1280, 800]);
    // The member's click takes the tab, so the page goes back to the panel's width, and the zoom
    // set next is the member's own.
    await app.control.click(pageId, { x: 5, y: 5 });
    await hasWidth();
    // Holds both modifier keys, so the shortcut doesn't depend on which of them the platform uses.
    await app.control.pressKey(pageId, "=", { control: true, meta: true });
    const zoom = () => app.control.evaluate(pageId, "devicePixelRatio > 1");
    await waitFor("the member's zoom", zoom);

    await agent.click("Far");
    assert.match(await agent.text("snapshot"), /button "Hit"/);
    // While the agent works, the page has full width and no zoom, so the button at 900 px is where
    // the agent expects it. The zoom isn't lost: it returns once the turn ends.
    assert.deepEqual([await hasWidth(1280), await zoom()], [true, false]);
    await agent.endTurn();
    await waitFor("the member's zoom again", zoom);
  });

  test("picks files and places for downloads in a tab that the agent has left to them", async (t) => {
    const url = site.page(
      `<input type="file" style="position: absolute; top: 0"><a href="/file?name=tea.txt" style="position: absolute; top: 100px">Tea</a>`,
    );
    const { agent, pageId } = await browseInChat(t, url);
    // The file field lies at the top and the link 100 px below, so clicks at 10 and 110 hit one
    // each. They lead to a picker for a file and one for a place to save.
    for (const [y, picks] of [
      [10, "file"],
      [110, "save"],
    ] as const) {
      await app.control.click(pageId, { x: 20, y });
      await app.control.nextShown("picker", (picker) => picker.picks === picks);
    }
    // The same two elements clicked by the agent open no picker: the file goes to its folder, and
    // for the file field it hears how things stand.
    await untilTold(agent, await agent.click("Tea"), /Download saved: .*tea\.txt/);
    assert.match(await agent.click("Choose File"), /opened a file chooser, which is not shown/);
  });

  test("has the agent attach a file of the project, but none from elsewhere", async (t) => {
    // The button and the hidden field have no blank between them, because nextSibling would
    // otherwise be that text and not the field.
    const url = site.page(
      `<button onclick="this.nextSibling.click()">Upload</button><input type="file" hidden onchange="document.title = this.files[0].name"><input type="file" multiple aria-label="Receipts">`,
    );
    const { agent } = await browseInChat(t, url);
    const uid = uidOf(await agent.text("snapshot"), "Upload");
    assert.match(await agent.text("click", { uid }), /opened a file chooser, which is not shown/);

    const outside = join(app.home, "private.txt");
    await writeFile(outside, "secret");
    // The route checks again, for a caller that goes around the tool.
    await assert.rejects(agent.text("fill", { uid, files: [outside] }), /\[outside-folders\]/);
    // Goes through the app's agent and its tool instead of the route. The names are relative and
    // mean files of the project.
    const attach = (field: number, ...files: string[]) =>
      app.ask(`call web_fill with ${JSON.stringify({ uid: field, files })}`);
    // The number is the button's, not the hidden field's. The file must reach the field whose
    // chooser that button opened.
    assert.match(await attach(uid, "plan.md"), /Attached .*plan\.md to/);
    await writeFile(join(app.project, "receipt.txt"), "tea");
    // The hidden field takes one file, so two are refused. The title still says plan.md
    // afterwards: the refusal changed nothing.
    assert.match(await attach(uid, "receipt.txt", "plan.md"), /"Upload": it takes one file at a t/);
    const snapshot = await agent.text("snapshot");
    assert.match(snapshot, /RootWebArea "plan\.md"/);
    await attach(uidOf(snapshot, "Receipts"), "receipt.txt", "plan.md");
    assert.match(await agent.text("snapshot"), /"Receipts" value="2 files"/);
  });

  test("is asked before unsaved text is left, and finds no empty tab after a download", async (t) => {
    const url = site.page(
      `<textarea style="position: absolute; top: 0"></textarea><a href="/file?name=tea.txt" target="_blank" style="position: absolute; top: 100px">Tea</a>
       <script>addEventListener("beforeunload", (event) => document.querySelector("textarea").value && event.preventDefault())</script>`,
    );
    await app.newChat();
    await app.page.evaluate(`location = "${url}"`);
    const { pageId } = await shownView(url);
    t.after(() => app.callBridge("browser.closeTab"));
    // An empty document that stands in at first can be complete as well, so the link must be
    // there, too.
    const isReady = `document.readyState === "complete" && document.links.length > 0`;
    await waitFor("the page", () => app.control.evaluate(pageId, isReady));
    await app.control.click(pageId, { x: 20, y: 110 });
    await app.control.nextShown("picker", ({ picks }) => picks === "save");
    // The link opens a new tab, which turns out to be a download and has no page to show. It must
    // go away by itself and leave the first page as the last tab.
    await waitFor("the empty tab to close", async () => (await listTabs()).at(-1)?.url === url);
    await shownView(url);

    await app.control.click(pageId, { x: 20, y: 10 });
    await app.control.evaluate(pageId, `document.querySelector("textarea").value = "Dear Ann"`);
    // Chromium asks at beforeunload only after the member has acted in the page. The click and
    // this key do that, while the text itself is set by a script.
    await app.control.pressKey(pageId, "a");
    const [window] = await app.control.windows();
    // Five ways to lose the page: reload, closing the tab, closing the window, a relaunch and
    // quitting. After each, the question must have come and the text must still be there, so the
    // next way finds the same state.
    for (const leave of [
      () => app.callBridge("browser.reload"),
      () =>
        app.page
          .getByLabel("Side panel")
          .getByRole("button", { name: /^Close / })
          .click(),
      () => app.control.actOnWindow(window!.id, "close"),
      () => app.callBridge("shell.relaunch"),
      () => app.control.quit(),
    ]) {
      // The wait for the question starts before the page is left, so a question that comes at once
      // isn't missed.
      const asked = app.control.nextShown("message-box", ({ message }) => /^Leave/.test(message));
      await leave();
      await asked;
      await shownView(url);
      const text = await app.control.evaluate(pageId, `document.querySelector("textarea").value`);
      assert.equal(text, "Dear Ann");
    }

    // Kept for the wait below, as the restart gives the app a new process. A signal from the
    // system must end the app despite the unsaved text.
    const { pid } = app;
    process.kill(pid, "SIGTERM");
    await waitFor("the app to end without a question", () => !isRunning(pid));
    // The following tests need the app, so it is started again.
    await app.restart();
  });

  test("keeps a text that they have typed when the agent goes on to another page", async (t) => {
    const url = site.page(`<textarea style="position: absolute; inset: 0"></textarea>`);
    const { agent, pageId } = await browseInChat(t, url);
    const { id } = (await listTabs()).find((tab) => tab.url === url)!;
    await app.control.click(pageId, { x: 20, y: 20 });
    await app.control.pressKey(pageId, "a");

    const next = { url: site.page("<h1>Next</h1>") };
    // The agent didn't name the tab, so the member's text is protected and the refusal points to
    // opening another tab.
    await assert.rejects(agent.text("navigate", next), /their text would be lost\. .* web_open/);
    assert.notEqual((await agent.call("open", next)).tab_id, id);
    // Naming the tab is taken as a clear wish, and the page is replaced.
    assert.match(await agent.text("navigate", { ...next, tab_id: id }), /^Navigated to/);
  });

  test("answers a site's request for a password, of which the agent only hears", async (t) => {
    const agent = await newAgent(t);
    await agent.visit(site.page("<h1>Door</h1>"));
    const asks = /The site asks for a sign-in or a certificate/;
    assert.match(await agent.text("navigate", { url: `${site.address}/locked` }), asks);
    // As long as the site's question is open, the agent can't read the page and gets the same
    // sentence again.
    await assert.rejects(agent.text("snapshot"), asks);

    // Typed in the app's own dialog, not through a verb of the agent. The pair is the one that the
    // site's locked address accepts.
    await app.page.getByLabel("User name").fill("ann");
    await app.page.getByLabel("Password").fill("tea");
    await app.page.keyboard.press("Enter");
    await app.page.getByRole("dialog").waitFor({ state: "detached" });
    assert.match(await agent.act("wait", { text: "Inside" }), /is on the page/);
  });

  test("still sees the address of a page that could not be loaded", async (t) => {
    const url = "http://127.0.0.1:1/tea";
    await app.page.evaluate(`location = "${url}"`);
    await app.page.getByText("The page couldn't be loaded.").waitFor();
    t.after(() => app.callBridge("browser.closeTab"));
    // Nothing answered at that address, so it has to come from the request and not from a loaded
    // page.
    assert.equal(await app.page.getByLabel("Address", { exact: true }).inputValue(), url);
  });

  test("keeps a menu open while an agent works unseen, and closes a tab by its key", async (t) => {
    const agent = await newAgent(t);
    // The agent's page reports a turning wheel every 20 ms. Such input in an unseen tab, like the
    // agent's click and key, must not close the member's menu.
    const wheels = `setInterval(() => dispatchEvent(new WheelEvent("wheel")), 20)`;
    await agent.visit(site.page(`<button>Tea</button><script>${wheels}</script>`));
    await app.newChat();
    const urls = ["One", "Two"].map((title) => site.page(`<title>${title}</title>`));
    for (const url of urls) {
      await app.page.evaluate(`location = "${url}"`);
      await shownView(url);
    }
    await app.page.getByRole("tab", { name: "Two" }).dispatchEvent("contextmenu");
    await shownView("overlay.html");
    await agent.click("Tea");
    await agent.act("press", { key: "Tab" });
    // The row can be clicked only if the menu is still open after the agent's work. The copied
    // address must be that of the second tab, on which the menu was opened.
    await chooseInMenu("Copy link");
    await waitFor("the link", async () => (await app.control.clipboardText()) === urls[1]);

    const held = process.platform === "darwin" ? { meta: true } : { control: true };
    // From the last tab to the first: the second is in view, and after it closes the first takes
    // its place and gets the key.
    for (const url of urls.toReversed()) {
      await app.control.pressKey((await shownView(url)).pageId, "w", held);
      await waitFor(
        `${url} to close`,
        async () => !(await listTabs()).some((tab) => tab.url === url),
      );
    }
    // Closing the last tab by its key must leave the window itself open.
    assert.equal((await app.control.windows()).filter(({ visible }) => visible).length, 1);
  });

  test("picks the certificate that a site gets", async (t) => {
    const url = site.page("<h1>Bank</h1>");
    const { pageId } = await browseInChat(t, url);
    // The fingerprint equals the name, so the answer that the site gets shows which certificate
    // was picked.
    const offered = ["Home", "Work"].map((name) => ({
      fingerprint: name,
      subjectName: name,
      issuerName: "Town",
    }));
    // Not awaited yet, as it resolves only after the member has answered in the dialog below.
    const sent = app.control.askCertificate(pageId, url, offered);
    const box = app.page.getByRole("dialog");
    await box.getByRole("combobox").selectOption("Work");
    await box.getByRole("button", { name: "Send" }).click();
    assert.equal(await sent, "Work");
  });

  test("and the organisation can each switch the browser off", async (t) => {
    const agent = await newAgent(t);
    // The chat has no tab, so a snapshot is refused even with the browser on. What matters is the
    // reason in the text, which is why the checks look at the wording.
    const refusal = () => agent.text("snapshot").catch((error: Error) => error.message);
    async function setPolicy(allowBrowser: boolean) {
      app.cloud.changeFaults(allowBrowser ? "" : "browser-off");
      // As the window does now and then. The agent's next call must already obey.
      await app.callBridge("vantor.getDesktopConfig");
      assert.equal(/organisation switched/.test(await refusal()), !allowBrowser);
    }
    // Set up before the switch is turned off, so a failing test doesn't leave the browser off for
    // the next ones.
    t.after(() => app.invoke("__setBrowserSwitchedOn", true));
    await app.invoke("__setBrowserSwitchedOn", false);
    assert.match(await refusal(), /^The member switched/);
    // Both have switched it off now, and the organisation's reason is the one that is told.
    await setPolicy(false);
    // The member's own requests are refused as well, not just the agent's verbs.
    for (const request of ["createTab", "navigate"]) {
      await assert.rejects(
        app.callBridge(`browser.${request}`, "tea", "gone"),
        /has turned off the browser/,
      );
    }
    // A link in the app's own page then goes to the member's own browser.
    await app.control.holdAddresses();
    await app.page.evaluate(`location = "${site.address}/own"`);
    await waitFor("the address", async () => (await app.control.heldAddresses()).length === 1);
    await app.control.releaseAddresses();
    await app.invoke("__setBrowserSwitchedOn", true);
    await setPolicy(true);
  });

  test("browses in a tab with menus and zoom, which comes back after a restart and ends at sign-out", async () => {
    const url = `${site.address}/remember`;
    await app.newChat();
    // A link in the app's own page opens a tab.
    await app.page.evaluate(`location = "${url}"`);
    const { pageId } = await shownView(url);
    const microphone = { permission: "media", mediaType: "audio" } as const;
    // The page asks for the microphone and is refused.
    assert.equal(await app.control.askPermission(pageId, microphone), false);
    await app.control.pressKey(pageId, "=", { control: true, meta: true });
    await waitFor("the zoom", () => app.control.evaluate(pageId, "devicePixelRatio > 1"));

    await app.control.click(pageId, { x: 200, y: 300 }, "right");
    await chooseInMenu("Select all");
    await waitFor("the selection", () => app.control.evaluate(pageId, "String(getSelection())"));
    await app.page.getByRole("tab", { name: /remember/ }).dispatchEvent("contextmenu");
    await chooseInMenu("Copy link");
    await waitFor("the link", async () => (await app.control.clipboardText()) === url);

    const [{ id }] = (await listTabs()) as [PanelTab];
    await app.restart();
    // The same id and address show that this is the earlier tab and not a new one.
    assert.partialDeepStrictEqual(await listTabs(), [{ id, url, status: "ready" }]);
    async function greeting(tabId: string) {
      await app.callBridge("browser.show", { x: 0, y: 0, width: 300, height: 300 }, tabId);
      return app.control.evaluate((await shownView(url)).pageId, "document.body.innerText");
    }
    // The first visit set a cookie, and the site greets with the cookies it receives. Seeing it
    // after the restart shows that it was kept on disk.
    assert.equal(await greeting(id), "member=Ann");

    await app.callBridge("brivaneAuth.signOut");
    // The clearing goes on after the sign-out call, so its trace is awaited before the file and
    // the cookie are checked.
    await waitFor("the clearing", async () =>
      /clearAuthCache/.test(JSON.stringify(await app.control.shown())),
    );
    const saved = await readFile(join(app.userData, "browser-tabs.json"), "utf8");
    assert.equal(saved, '{"tabs":[],"activeTabId":null}');
    const { tabId } = await app.callBridge<{ tabId: string }>("browser.createTab", url);
    // The cookie is gone, so the site doesn't know the visitor. This visit sets it anew, which is
    // what the restart below has to find and remove.
    assert.equal(await greeting(tabId), "a stranger");

    // As after a crash at the sign-out: nobody is signed in, and the browser holds that visit.
    await app.restart();
    assert.deepEqual(await listTabs(), []);
    const next = await app.callBridge<{ tabId: string }>("browser.createTab", url);
    // Without that clearing at the start, the cookie of the visit before the restart would be sent
    // here.
    assert.equal(await greeting(next.tabId), "a stranger");
  });

  test("ends the app by closing its last window, though an agent's tab is parked", async (t) => {
    // Made without newAgent, whose closing step would call the bridge of an app that has ended by
    // then. For the same reason this test stands last.
    const agent = createBrowserCaller(await app.serverInfo(), scratchRoot, t.name);
    await agent.visit(site.page(TODO));
    await app.control.actOnWindow((await app.control.windows())[0]!.id, "close");
    // The control call fails once the app is gone, so its rejection is the sign that is waited
    // for, and an answer means to try again.
    await waitFor("the app's end", () =>
      app.control.windows().then(
        () => false,
        () => true,
      ),
    );
  });
});
