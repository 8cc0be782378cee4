// What the member is told when a list of their projects was lost.
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import type { Language } from "@ombrelay/types/languages";
import type { ShowMessageBox } from "./archive/consent.ts";
import type { JsonFile } from "./json-file.ts";

/**
 * One language's sentences for the warning. `message` is the headline. detailOf builds the text
 * under it: the system's reason with `unreadable`, or one of `missing` and `damaged` followed by
 * `madeAnew`.
 */
type Words = {
  message: string;
  /** The list is there, but the system refuses it. */
  unreadable: string;
  missing(path: string): string;
  /**
   * Takes the path of the copy, not of the list: the list's own path holds the new list by the
   * time the copy matters.
   */
  damaged(copy: string): string;
  /** After either of these two. */
  madeAnew: string;
};

/**
 * As a Record over Language, this doesn't compile until each language has its full set of words.
 * The English set also serves the log.
 */
const WORDS: Record<Language, Words> = {
  en: {
    message: "The list of your projects could not be read.",
    unreadable:
      "Until it can be read and the app is started again, the app works with the projects that it knows from elsewhere, and can't save changes to them.",
    missing: (path) => `The file ${path} is gone.`,
    damaged: (copy) => `Its file was damaged, and is kept as ${copy}.`,
    madeAnew:
      "The app has made a new list of the projects that it knows from elsewhere. If one is missing, add its folder again: its chats and their files are still there. Names, other folders and skill buttons may have to be set again.",
  },
  sv: {
    message: "Listan över dina projekt kunde inte läsas.",
    unreadable:
      "Tills den går att läsa och appen har startats om arbetar appen med de projekt som den känner till från annat håll, och kan inte spara ändringar i dem.",
    missing: (path) => `Filen ${path} är borta.`,
    damaged: (copy) => `Filen var skadad och finns kvar som ${copy}.`,
    madeAnew:
      "Appen har gjort en ny lista över de projekt som den känner till från annat håll. Om något saknas lägger du till dess mapp igen: chattarna och deras filer finns kvar. Namn, andra mappar och färdighetsknappar kan behöva ställas in på nytt.",
  },
  da: {
    message: "Listen over dine projekter kunne ikke læses.",
    unreadable:
      "Indtil den kan læses, og appen er startet igen, arbejder appen med de projekter, den kender andre steder fra, og kan ikke gemme ændringer i dem.",
    missing: (path) => `Filen ${path} er væk.`,
    damaged: (copy) => `Filen var beskadiget og er gemt som ${copy}.`,
    madeAnew:
      "Appen har lavet en ny liste over de projekter, den kender andre steder fra. Hvis et af dem mangler, skal du tilføje dets mappe igen: Chattene og deres filer er der stadig. Navne, andre mapper og færdighedsknapper skal måske indstilles igen.",
  },
  nb: {
    message: "Listen over prosjektene dine kunne ikke leses.",
    unreadable:
      "Inntil den kan leses og appen er startet på nytt, arbeider appen med de prosjektene den kjenner fra andre steder, og kan ikke lagre endringer i dem.",
    missing: (path) => `Filen ${path} er borte.`,
    damaged: (copy) => `Filen var skadet og er beholdt som ${copy}.`,
    madeAnew:
      "Appen har laget en ny liste over de prosjektene den kjenner fra andre steder. Hvis et av dem mangler, legger du til mappen igjen: Chattene og filene deres er der fortsatt. Navn, andre mapper og ferdighetsknapper må kanskje stilles inn på nytt.",
  },
  fi: {
    message: "Projektiesi luetteloa ei voitu lukea.",
    unreadable:
      "Kunnes se voidaan lukea ja sovellus on käynnistetty uudelleen, sovellus käyttää muualta tuntemiaan projekteja eikä voi tallentaa niihin tehtyjä muutoksia.",
    missing: (path) => `Tiedosto ${path} on kadonnut.`,
    damaged: (copy) => `Tiedosto oli vioittunut, ja se on säilytetty nimellä ${copy}.`,
    madeAnew:
      "Sovellus on tehnyt uuden luettelon projekteista, jotka se tuntee muualta. Jos jokin puuttuu, lisää sen kansio uudelleen: sen keskustelut ja niiden tiedostot ovat tallella. Nimet, muut kansiot ja taitopainikkeet on ehkä määritettävä uudelleen.",
  },
};

/** Where a damaged list goes when a new one takes its place. The local server does the same. */
export const damagedCopyOf = (path: string): string => `${path}.damaged`;

export type TellOfLostList = (path: string, file: JsonFile) => void;

/**
 * The language is asked for when a loss is told, not when the notice is created, so a language
 * chosen in between counts.
 */
type Needs = { showMessageBox: ShowMessageBox; readLanguage(): Language };

/** Tells of each file once, and doesn't make its caller wait for the member. */
export function createLostListNotice({ showMessageBox, readLanguage }: Needs): TellOfLostList {
  // Paths already told of, for as long as this notice lives. A list that stays unreadable is
  // reported again by each read and each change, and without this set each would open another box.
  const told = new Set<string>();
  return (path, file) => {
    if (told.has(path)) return;
    // Marked before the box opens, so a second report that comes while it is still open is dropped
    // too.
    told.add(path);
    // Logged in English whatever the member's language, and before the box, so the log has the
    // loss even if the box fails.
    console.warn(`[workspaces] a list of the projects was lost: ${detailOf(path, file, WORDS.en)}`);
    const words = WORDS[readLanguage()];
    const detail = detailOf(path, file, words);
    // Not awaited: the caller runs inside the list's write queue, and waiting for the member to
    // close the box would hold up the changes behind it. The catch keeps a failed box from
    // becoming an unhandled rejection.
    showMessageBox({ type: "warning", message: words.message, detail }).catch((error: unknown) => {
      console.warn("[workspaces] could not tell the member of the lost list", error);
    });
  };
}

/**
 * Only lists that count as lost come here, so `found` is "unreadable", "missing" or "damaged". A
 * damaged /x/list.json gives the sentence with /x/list.json.damaged, then `madeAnew`.
 */
function detailOf(path: string, { found, error }: JsonFile, words: Words): string {
  // An unreadable file is left as it is and the change fails, so the text about a new list would
  // be untrue here.
  if (found === "unreadable") return `${explainFailure(error)}\n\n${words.unreadable}`;
  const what = found === "missing" ? words.missing(path) : words.damaged(damagedCopyOf(path));
  return `${what} ${words.madeAnew}`;
}
