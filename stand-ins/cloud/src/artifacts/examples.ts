/** A colleague's pages to try the app on: one with records, and one that only he may open. */
import { MEMBERS } from "../members.ts";
import type { ArtifactStore } from "./store.ts";

/**
 * The block gives `answers` the rule `own` with one record for each member, so everyone sees all
 * answers but changes only their own. The script sets `textContent`, so an answer containing tags
 * is shown as plain text.
 */
const LUNCH_POLL = `<!doctype html><meta charset="utf-8"><title>Lunch poll</title>
<script type="application/json" id="brivane-data">{ "answers": { "rule": "own", "one": true } }</script>
<body style="font: 16px system-ui; margin: 24px">
<h1>Lunch on Friday</h1>
<p>Where shall we go? These are the answers so far.</p>
<ul></ul>
<script>
brivane.data.collection("answers").list().then((answers) => {
  for (const { createdBy, data } of answers) {
    const item = document.querySelector("ul").appendChild(document.createElement("li"));
    item.textContent = createdBy.name + ": " + data.place;
  }
});
</script>`;

export function publishExamples(store: ArtifactStore) {
  const [ada, bo] = MEMBERS;
  const caller = { member: bo, organization: bo.organizations[1]! };

  // The title doubles as `pathKey`, so the examples need different titles: with the same one, the
  // second would become version 2 of the first. An example that isn't shared counts as moved,
  // which gives it the access "owner".
  function publish(title: string, html: string, { isShared }: { isShared: boolean }) {
    const files = new Map([["index.html", { contentType: "text/html", bytes: Buffer.from(html) }]]);
    const upload = { pathKey: title, title, isFolder: false, entry: "index.html", files };
    return store.publish(caller, upload, { isMoved: !isShared }).artifact;
  }

  const poll = publish("Lunch poll", LUNCH_POLL, { isShared: true });
  // Each member adds once, since `one` would refuse a second answer.
  poll.records.add(bo, "answers", { place: "The soup kitchen" });
  poll.records.add(ada, "answers", { place: "Noodles by the bridge" });
  const draft = publish("Draft", "<p>Not ready yet.</p>", { isShared: false });
  return { poll: poll.link, forbidden: draft.link };
}
