// The runtime that a page moved from Claude asks for: "db" and "user" on top of `brivane.data`, and
// null for everything else. A path alternates collection names and document ids; all collections of
// one pattern (boards/*/cards) share one collection of records, keyed by the ids in the path.
(() => {
  const { data: records } = window.brivane;
  const USER_DATA = "user_data";
  const SEGMENT = /^[\w.~:+@-]{1,200}$/;

  function hash4(text) {
    let hash = 5381;
    for (let at = 0; at < text.length; at++)
      hash = (Math.imul(hash, 33) ^ text.charCodeAt(at)) >>> 0;
    return hash.toString(36).padStart(4, "0").slice(-4);
  }

  /** The name that the move gave the pattern, else the one that it would have given. */
  function nameFor(pattern) {
    const table = JSON.parse(document.getElementById("claude-bridge")?.textContent ?? "{}");
    if (Object.hasOwn(table.collections ?? {}, pattern)) return table.collections[pattern];
    const name = pattern
      .replaceAll("/*/", "_")
      .toLowerCase()
      .replace(/[^a-z0-9_]/g, "_")
      .replace(/^(?![a-z])/, "c_");
    const isKept = name === pattern && name.length <= 64 && name !== USER_DATA;
    return isKept ? name : `${name.slice(0, 59)}_${hash4(pattern)}`;
  }

  /** Where a collection's documents lie: its records' collection, and how their keys begin. */
  function placeOf(segments, userId) {
    const keyStart = (ids) => ids.map((id) => `${id}/`).join("");
    const [first, second, person, ...rest] = segments;
    if (first === "data" && second === "users" && person) {
      return { name: USER_DATA, prefix: keyStart([person === "me" ? userId : person, ...rest]) };
    }
    if (segments.some((segment, at) => at % 2 === 0 && !SEGMENT.test(segment))) {
      throw new TypeError(`"${segments.join("/")}" is no collection's path.`);
    }
    const pattern = segments.map((segment, at) => (at % 2 ? "*" : segment)).join("/");
    return { name: nameFor(pattern), prefix: keyStart(segments.filter((_, at) => at % 2)) };
  }

  // Moved pages write stored texts as HTML, and another member may have entered them. They also write
  // ids into the code of inline handlers, so an id has none of the characters that could end a string.
  const ID_NAME = /^(?:_?id|uid|uuid|key)$|Id$/;
  const originals = new Map();

  /** The id with look-alikes in place of what code is made of. */
  function plainId(id) {
    const plain = id.replace(/["'`\\()<>=&;${}[\]]/g, (char) =>
      String.fromCharCode(char.charCodeAt(0) + 0xfee0),
    );
    if (plain !== id) originals.set(plain, id);
    return plain;
  }

  /** What a page hands back, with the ids and texts as they are stored. */
  function restored(value) {
    if (typeof value === "string") return originals.get(value) ?? value.replaceAll(SIGN, "");
    if (Array.isArray(value)) return value.map(restored);
    if (typeof value !== "object" || value === null || value.toJSON) return value;
    return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, restored(one)]));
  }

  /** With its ids made plain, and its other texts cleaned. */
  function cleaned(value, clean, name = "") {
    if (typeof value === "string") return ID_NAME.test(name) ? plainId(value) : clean(value);
    if (Array.isArray(value)) return value.map((one) => cleaned(one, clean, name));
    if (typeof value !== "object" || value === null) return value;
    return Object.fromEntries(
      Object.entries(value).map(([key, one]) => [clean(key), cleaned(one, clean, key)]),
    );
  }

  // Stands in a text wherever the text could run as code. It is invisible, and no code may hold it.
  const SIGN = "\u2060";
  const RUNS =
    /<\/?(?=script)|[\s"'`/]on\w+(?=\s*=)|srcdoc(?=\s*=)|j\s*a\s*v\s*a\s*s\s*c\s*r\s*i\s*p\s*t(?=\s*:)|["'`\\](?=\s*$)|\$(?=\{)/gi;
  // In a handler, a text may stand in a string, and must not go on behind it.
  const ENDS_STRING = /["'`](?:(?=in\b|instanceof\b)|(?![\p{L}\p{N}#\u2060]))/gu;
  const DOES_SOMETHING = /[(=`]|\bnew\b/;

  function signed(text) {
    const most = text.replace(RUNS, `$&${SIGN}`);
    return DOES_SOMETHING.test(text) ? most.replace(ENDS_STRING, `$&${SIGN}`) : most;
  }

  /** As a browser reads an attribute. */
  function decoded(text) {
    const field = document.createElement("textarea");
    field.innerHTML = text;
    return field.value;
  }

  function harmless(entered) {
    const text = signed(entered);
    const read = text.includes("&") ? decoded(text) : "";
    // These three hide nothing, and stand in links.
    return signed(read) === read ? text : text.replace(/&(?!amp;|nbsp;|#61;)/g, `&${SIGN}`);
  }

  const LESS_THAN =
    /<(?:\/?([a-z]\w*)(?:\s+[\w:-]+(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'<>=`]+))?)*\s*\/?>)?/gi;

  const isElement = (name) =>
    /^(?:svg|math)$/i.test(name) || !(document.createElement(name) instanceof HTMLUnknownElement);

  /** Only texts with formatting are cleaned as HTML; a name or code is shown as it was entered. */
  function sanitised(entered) {
    const marked = entered.replace(RUNS, `$&${SIGN}`);
    if (!/<[a-z!/?]/i.test(marked)) return harmless(marked);
    const text = marked.replace(LESS_THAN, (found, name) =>
      name && isElement(name) ? found : `<${SIGN}${found.slice(1)}`,
    );
    if (!/<[a-z/]/i.test(text)) return harmless(text);
    // Were the text put into an attribute, each value in it would stand outside the quotes.
    const html = window.DOMPurify.sanitize(text).replace(
      /(=")([^"]*)/g,
      (_, start, value) => start + value.replaceAll("=", "&#61;"),
    );
    return harmless(html);
  }

  // Code that a visitor copies from the page must run elsewhere.
  addEventListener("copy", (event) => {
    const { selectionStart, selectionEnd, value } = document.activeElement ?? {};
    const isInField = typeof selectionStart === "number" && selectionStart < selectionEnd;
    const text = isInField ? value.slice(selectionStart, selectionEnd) : String(getSelection());
    if (event.defaultPrevented || !text.includes(SIGN)) return;
    event.clipboardData.setData("text/plain", text.replaceAll(SIGN, ""));
    event.preventDefault();
  });

  const TESTS = {
    "==": (field, value) => field === value,
    "!=": (field, value) => field !== value,
    "<": (field, value) => field < value,
    "<=": (field, value) => field <= value,
    ">": (field, value) => field > value,
    ">=": (field, value) => field >= value,
    in: (field, values) => values.includes(field),
    "not-in": (field, values) => !values.includes(field),
    "array-contains": (field, value) => Array.isArray(field) && field.includes(value),
  };

  const fieldOf = (doc, path) => path.split(".").reduce((value, key) => value?.[key], doc.data());

  const sorted = (docs, order) =>
    docs.sort((a, b) => {
      for (const { field, sign } of order) {
        const [left, right] = [fieldOf(a, field), fieldOf(b, field)];
        if (left !== right) return left < right ? -sign : sign;
      }
      return 0;
    });

  function createDb(userId) {
    function below(parent, path, remainder) {
      const segments = [...parent, ...String(path).split("/").map(restored)];
      if (segments.length % 2 === remainder && segments.every(Boolean)) return segments;
      throw new TypeError(`"${path}" is no ${remainder ? "collection" : "document"}'s path.`);
    }

    /** `get` and `onSnapshot`, for a view of one collection's records. */
    const readers = (name, view) => ({
      get: async () => view(await records.list(name)),
      onSnapshot: (onNext, onError) => records.watch(name, (all) => onNext(view(all)), onError),
    });

    function snapshotOf(ref, name, record) {
      // A person's own data is as they entered it, but the page's owner also reads that of others.
      const isOwn = name === USER_DATA && record?.mine;
      const data = cleaned(record?.data, isOwn ? harmless : sanitised);
      return { id: ref.id, ref, exists: record !== undefined, data: () => data };
    }

    function doc(segments) {
      const { name, prefix } = placeOf(segments.slice(0, -1), userId);
      const key = prefix + segments.at(-1);
      const among = (all) => all.find((record) => record.key === key);
      const merged = async (data) => ({ ...among(await records.list(name))?.data, ...data });
      const unlessMissing = (otherwise) => (error) =>
        error.code === "record_not_found" ? otherwise() : Promise.reject(error);
      const ref = {
        id: plainId(segments.at(-1)),
        path: segments.map(plainId).join("/"),
        collection: (path) => collection(below(segments, path, 1)),
        ...readers(name, (all) => snapshotOf(ref, name, among(all))),
        async set(given, { merge = false } = {}) {
          const data = restored(merge ? await merged(given) : given);
          const add = () => records.add(name, data, { key });
          await records.change(name, key, data).catch(unlessMissing(add));
        },
        update: async (data) =>
          void (await records.change(name, key, restored(await merged(data)))),
        delete: () => records.remove(name, key).catch(unlessMissing(() => {})),
      };
      return ref;
    }

    function query(segments, { tests = [], order = [], most } = {}) {
      const { name, prefix } = placeOf(segments, userId);
      const narrowed = (more) => query(segments, { tests, order, most, ...more });
      function view(all) {
        const own = all
          .filter(({ key }) => key.startsWith(prefix) && !key.includes("/", prefix.length))
          .map((one) => snapshotOf(doc([...segments, one.key.slice(prefix.length)]), name, one))
          .filter((snapshot) => tests.every((test) => test(snapshot)));
        const docs = sorted(own, order).slice(0, most);
        return { docs, size: docs.length, empty: !docs.length, forEach: docs.forEach.bind(docs) };
      }
      return {
        ...readers(name, view),
        where(field, operator, value) {
          if (!Object.hasOwn(TESTS, operator)) throw new TypeError(`Unknown test "${operator}".`);
          const test = (snapshot) => TESTS[operator](fieldOf(snapshot, field), value);
          return narrowed({ tests: [...tests, test] });
        },
        orderBy: (field, direction) =>
          narrowed({ order: [...order, { field, sign: direction === "desc" ? -1 : 1 }] }),
        limit: (count) => narrowed({ most: count }),
      };
    }

    function collection(segments) {
      const randomId = () => crypto.getRandomValues(new Uint32Array(3)).join("");
      const child = (path = randomId()) => doc(below(segments, path, 0));
      async function add(data) {
        const ref = child();
        await ref.set(data);
        return ref;
      }
      const path = segments.map(plainId).join("/");
      return { ...query(segments), id: segments.at(-1), path, doc: child, add };
    }

    return {
      collection: (path) => collection(below([], path, 1)),
      doc: (path) => doc(below([], path, 0)),
    };
  }

  const createUser = (me) => ({
    me: async () => ({ ...me }),
    id: async () => me.id,
    name: async () => me.name,
    isOwner: async () => me.isOwner,
  });

  window.claude = {
    async use(capability) {
      if (capability === "db") return createDb((await records.me()).id);
      return capability === "user" ? createUser(cleaned(await records.me(), harmless)) : null;
    },
  };
})();
