// The page SDK: `brivane.data`, as data.md describes it. The page has no network, so each call goes to
// the viewer around its frame, which makes it as the visitor. Without a viewer, records stay in memory.
(() => {
  const POLL_MS = 4000;

  const failure = (code, message) => Object.assign(new Error(message), { code });

  function askViewer(call) {
    const { port1, port2 } = new MessageChannel();
    return new Promise((resolve, reject) => {
      port1.onmessage = ({ data: { result, error, message } }) => {
        port1.close();
        if (error) reject(failure(error, message));
        else resolve(result);
      };
      parent.postMessage({ brivaneData: call }, location.origin, [port2]);
    });
  }

  function createMemory() {
    const visitor = { id: "preview", name: "You" };
    const collections = new Map();
    function recordOf(records, key) {
      if (records.has(key)) return records.get(key);
      throw failure("record_not_found", "There is no such record.");
    }
    const operations = {
      me: () => ({ ...visitor, isOwner: true }),
      list: (records) => [...records.values()],
      add(records, { data, key = crypto.getRandomValues(new Uint32Array(3)).join("") }) {
        if (records.has(key)) throw failure("exists", "A record has this key already.");
        const createdAt = new Date().toISOString();
        return records.set(key, { key, data, createdBy: visitor, createdAt, mine: true }).get(key);
      },
      change: (records, { key, data }) => Object.assign(recordOf(records, key), { data }),
      remove: (records, { key }) => void records.delete(recordOf(records, key).key),
    };
    /** With what the page's block seeds it with. Publishing says what is wrong with a block. */
    function newCollection(name) {
      const records = new Map();
      try {
        const { seed } = JSON.parse(document.getElementById("brivane-data").textContent)[name];
        for (const data of seed) operations.add(records, { data });
      } catch {}
      return records;
    }
    const isParsed = new Promise((done) => {
      if (document.readyState === "loading") addEventListener("DOMContentLoaded", done);
      else done();
    });
    return async (call) => {
      await isParsed;
      const { collection } = call;
      if (!collections.has(collection)) collections.set(collection, newCollection(collection));
      return structuredClone(operations[call.operation](collections.get(collection), call));
    };
  }

  const isInViewer = parent !== window && /^\/a\/[^/]+\/content\b/.test(location.pathname);
  const store = isInViewer ? askViewer : createMemory();

  /** As the browser does it, with the event that the page listens for. */
  function submit(form, submitter = null) {
    if (!form.noValidate && !submitter?.formNoValidate && !form.reportValidity()) return;
    const event = new SubmitEvent("submit", { bubbles: true, cancelable: true, submitter });
    const method = submitter?.formMethod || form.method;
    if (!form.dispatchEvent(event) || method !== "dialog") return;
    form.closest("dialog")?.close(submitter?.value);
  }

  // The sandbox of a preview ignores every form, so that not even its submit event fires.
  if (!isInViewer) {
    const BUTTON = "button:not([type=button], [type=reset]), input:is([type=submit], [type=image])";
    const FIELD =
      "input:not([type=hidden], [type=checkbox], [type=radio], [type=file], [type=range], [type=color], [type=button], [type=reset], [type=submit], [type=image])";
    HTMLFormElement.prototype.requestSubmit = function (submitter) {
      submit(this, submitter);
    };
    addEventListener("click", (event) => {
      const button = event.target.closest?.(BUTTON);
      if (!button?.form || event.defaultPrevented) return;
      event.preventDefault();
      submit(button.form, button);
    });
    // Enter clicks a form's button. Without one, it sends the form from its only field.
    addEventListener("keydown", ({ key, target, isComposing, defaultPrevented }) => {
      if (key !== "Enter" || isComposing || defaultPrevented || !target.matches?.(FIELD)) return;
      const { form } = target;
      const isOther = (one) => one !== target && one.matches(`${BUTTON}, ${FIELD}`);
      if (form && !Array.from(form.elements).some(isOther)) submit(form);
    });
  }

  /** Browsers pass over blanks and control characters in an address's scheme. */
  const withoutBlanks = (address) => String(address).replace(/[\0- ]/g, "");

  // A page may take a link's address from a record. One that is a script must not run.
  const scriptAddresses = new Set();
  function onClick(event) {
    const address = event.target.closest?.("a")?.getAttribute("href");
    if (scriptAddresses.has(withoutBlanks(address))) event.preventDefault();
  }
  addEventListener("click", onClick, true);

  async function ask(call) {
    const result = await store(JSON.parse(JSON.stringify(call)));
    JSON.stringify(result, (_, value) => {
      const address = typeof value === "string" ? withoutBlanks(value) : "";
      if (/^javascript:/i.test(address)) scriptAddresses.add(address);
      return value;
    });
    return result;
  }

  const list = (collection) => ask({ operation: "list", collection });

  const watchers = new Set();

  async function write(operation, collection, fields) {
    const result = await ask({ operation, collection, ...fields });
    for (const watcher of watchers) if (watcher.collection === collection) watcher.refresh();
    return result;
  }

  function watch(collection, onRecords, onError = console.error) {
    let shown;
    let timer;
    let latest = 0;
    async function refresh() {
      clearTimeout(timer);
      const turn = ++latest;
      const outcome = await list(collection).catch((error) => error);
      // A later refresh has overtaken this one, or the watch was stopped.
      if (turn !== latest) return;
      timer = setTimeout(refresh, POLL_MS);
      const seen = JSON.stringify(outcome);
      if (seen === shown) return;
      shown = seen;
      (Array.isArray(outcome) ? onRecords : onError)(outcome);
    }
    const watcher = { collection, refresh };
    watchers.add(watcher);
    refresh();
    return () => {
      latest++;
      clearTimeout(timer);
      watchers.delete(watcher);
    };
  }

  // In a template's joined text, a NUL stands for each value.
  const PLACES = /\0|<(script|style)\b.*?(?:<\/\1|$)|<\/?[a-z\0](?:"[^"]*"|'[^']*'|[^>])*/gis;
  const IN_TAG = /([^\s"'=<>/]+)\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]*)|\0/g;
  const RUNS_CODE = /^(?:on|srcdoc$)|\0/i;
  const HOLDS_ADDRESS = /^(?:href|src|action|formaction|data|xlink:href|to|from|values)$/i;

  /** What `html` returns, so that one template can stand in another without being escaped again. */
  class Markup extends String {}

  const escaped = (value, unsafe) =>
    String(value ?? "").replace(unsafe, (char) => `&#${char.charCodeAt(0)};`);

  function asText(value) {
    if (Array.isArray(value)) return value.map(asText).join("");
    return value instanceof Markup ? value : escaped(value === false ? "" : value, /[&<>"']/g);
  }

  function misplaced() {
    throw new TypeError("brivane.data.html takes values only in text and in plain attributes.");
  }

  function inAttribute(written, name = "", values) {
    const own = values.splice(0, written.split("\0").length - 1);
    if (own.length > 0 && RUNS_CODE.test(name)) misplaced();
    const fill = (form, at = 0) => written.replace(/\0/g, () => form(own[at++]));
    const isScript = /javascript:/i.test(withoutBlanks(fill(String)));
    if (own.length > 0 && HOLDS_ADDRESS.test(name) && isScript) return `${name}="#"`;
    // Blanks too, since the attribute may have no quotes.
    return fill((value) => escaped(value, /[\s&<>"'`=/]/g));
  }

  function html(strings, ...values) {
    if (!Array.isArray(strings?.raw)) misplaced();
    const filled = strings.join("\0").replace(PLACES, (found, rawElement) => {
      if (found === "\0") return asText(values.shift());
      if (rawElement ? found.includes("\0") : /^<\/?[\w:-]*\0/.test(found)) misplaced();
      return found.replace(IN_TAG, (written, name) => inAttribute(written, name, values));
    });
    return new Markup(filled);
  }

  const data = {
    list,
    add: (collection, data, { key } = {}) => write("add", collection, { data, key }),
    change: (collection, key, data) => write("change", collection, { key, data }),
    remove: (collection, key) => write("remove", collection, { key }),
    me: () => ask({ operation: "me" }),
    watch,
    html,
  };
  window.brivane = Object.freeze({ data: Object.freeze(data) });
})();
