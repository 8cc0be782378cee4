// What the browser shows when the identity provider has sent it back to the app.
import type { Language } from "@ombrelay/types/languages";
import { firstRunAnswerPage, pageLanguage } from "./small-page.ts";

/**
 * These names are also the keys of the text table, so a new one does not compile until each
 * language has its words. A repeated answer gets "elsewhere" after a sign-in that succeeded, and
 * "finished" after one that failed.
 */
export type AnswerPage = "signedIn" | "failed" | "stray" | "elsewhere" | "finished";

/** Nothing of the request goes into the page: only fixed words and the app's name. */
export function callbackPage(page: AnswerPage, asked: unknown, appName: string, link?: string) {
  // What was asked for may be anything, a number or undefined included. The result must be a key
  // of the table below, because the lookup that follows has no fallback of its own.
  const language = pageLanguage(asked);
  const words = ANSWER_PAGE_TEXT[language];
  // A function as the replacement, so that "$&" in a name has no special meaning.
  const named = (text: string) => text.replace("{appName}", () => appName);
  // The name and link are handed over unescaped. The page builder escapes them, so doing it here
  // as well would show "&lt;" to the reader as text. Titles skip the replacement, so a "{appName}"
  // in a title would appear literally. An empty link gives no button, just like a missing one.
  return firstRunAnswerPage({
    language,
    title: words[page].title,
    text: named(words[page].text),
    button: link ? { label: named(words.open), link } : undefined,
    showMark: page === "signedIn",
  });
}

/**
 * The button's label stands outside the pages because it is the same on whichever page gets a
 * link.
 */
type Words = { open: string } & Record<AnswerPage, { title: string; text: string }>;

/**
 * Each text may name the app at most once, since replacing a plain string changes only its first
 * occurrence. For example, "failed" in "fi" with the name "App" becomes "Palaa App -sovellukseen
 * ja yritä uudelleen." The Finnish wording puts the case ending on a word after the name, so that
 * any name fits unchanged.
 */
const ANSWER_PAGE_TEXT: Record<Language, Words> = {
  en: {
    open: "Open {appName}",
    signedIn: {
      title: "You're signed in",
      text: "{appName} has moved on by itself. You can close this tab.",
    },
    failed: { title: "Sign-in failed", text: "Go back to {appName} and try again." },
    stray: {
      title: "Sign-in failed",
      text: "The answer didn't belong to this sign-in. Try again.",
    },
    elsewhere: {
      title: "This sign-in has already finished",
      text: "It finished in another tab or window. You can close this tab and go back to {appName}.",
    },
    finished: {
      title: "This sign-in has already ended",
      text: "Go back to {appName} and try again.",
    },
  },
  sv: {
    open: "Öppna {appName}",
    signedIn: {
      title: "Du är inloggad",
      text: "{appName} har gått vidare av sig själv. Du kan stänga den här fliken.",
    },
    failed: {
      title: "Inloggningen misslyckades",
      text: "Gå tillbaka till {appName} och försök igen.",
    },
    stray: {
      title: "Inloggningen misslyckades",
      text: "Svaret hörde inte till den här inloggningen. Försök igen.",
    },
    elsewhere: {
      title: "Inloggningen är redan klar",
      text: "Den blev klar i en annan flik eller ett annat fönster. Du kan stänga den här fliken och gå tillbaka till {appName}.",
    },
    finished: {
      title: "Inloggningen har redan avslutats",
      text: "Gå tillbaka till {appName} och försök igen.",
    },
  },
  da: {
    open: "Åbn {appName}",
    signedIn: {
      title: "Du er logget ind",
      text: "{appName} er gået videre af sig selv. Du kan lukke denne fane.",
    },
    failed: { title: "Login mislykkedes", text: "Gå tilbage til {appName}, og prøv igen." },
    stray: { title: "Login mislykkedes", text: "Svaret hørte ikke til dette login. Prøv igen." },
    elsewhere: {
      title: "Login er allerede fuldført",
      text: "Det blev fuldført i en anden fane eller et andet vindue. Du kan lukke denne fane og gå tilbage til {appName}.",
    },
    finished: {
      title: "Login er allerede afsluttet",
      text: "Gå tilbage til {appName}, og prøv igen.",
    },
  },
  nb: {
    open: "Åpne {appName}",
    signedIn: {
      title: "Du er logget inn",
      text: "{appName} har gått videre av seg selv. Du kan lukke denne fanen.",
    },
    failed: { title: "Innloggingen mislyktes", text: "Gå tilbake til {appName} og prøv igjen." },
    stray: {
      title: "Innloggingen mislyktes",
      text: "Svaret hørte ikke til denne innloggingen. Prøv igjen.",
    },
    elsewhere: {
      title: "Innloggingen er allerede fullført",
      text: "Den ble fullført i en annen fane eller et annet vindu. Du kan lukke denne fanen og gå tilbake til {appName}.",
    },
    finished: {
      title: "Innloggingen er allerede avsluttet",
      text: "Gå tilbake til {appName} og prøv igjen.",
    },
  },
  fi: {
    open: "Avaa {appName}",
    signedIn: {
      title: "Olet kirjautunut sisään",
      text: "{appName} jatkoi jo itsestään. Voit sulkea tämän välilehden.",
    },
    failed: {
      title: "Kirjautuminen epäonnistui",
      text: "Palaa {appName} -sovellukseen ja yritä uudelleen.",
    },
    stray: {
      title: "Kirjautuminen epäonnistui",
      text: "Vastaus ei kuulunut tähän kirjautumiseen. Yritä uudelleen.",
    },
    elsewhere: {
      title: "Kirjautuminen on jo valmis",
      text: "Se valmistui toisessa välilehdessä tai ikkunassa. Voit sulkea tämän välilehden ja palata {appName} -sovellukseen.",
    },
    finished: {
      title: "Kirjautuminen on jo päättynyt",
      text: "Palaa {appName} -sovellukseen ja yritä uudelleen.",
    },
  },
};
