// What the browser shows after the member signed in to one of the organisation's MCP connections.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { Language } from "@ombrelay/types/languages";
import { firstRunAnswerPage } from "../../sign-in/browser/small-page.ts";

/**
 * How redeeming the nonce ended; `failed` stands for any rejection, whatever its cause.
 */
type Outcome = "connected" | "failed";

/**
 * Picks the wording by language and outcome and completes it with the app's name. For `sv` and
 * `connected` the title is `Ansluten`, and the document title adds a middle dot and the name. The
 * wording is a constant declared further down, so a call made while this module is still loading
 * would throw.
 */
export function connectReturnPage(outcome: Outcome, language: Language): string {
  const { title, sentence } = CONNECT_RETURN_TEXT[language][outcome];
  const { displayName } = APP_IDENTITY;
  return firstRunAnswerPage({
    language,
    title,
    documentTitle: `${title} · ${displayName}`,
    text: `${sentence} ${displayName}.`,
  });
}

/**
 * Requires words for both outcomes. As the table below is also keyed by `Language`, a language or
 * outcome added without its words fails the type check instead of the lookup at run time, when the
 * member is already waiting in the browser.
 */
type Words = Record<Outcome, { title: string; sentence: string }>;

/** Each sentence ends with the app's name. */
const CONNECT_RETURN_TEXT: Record<Language, Words> = {
  en: {
    connected: {
      title: "Connected",
      sentence: "The account is connected. You can close this tab and return to",
    },
    failed: {
      title: "Not connected",
      sentence:
        "The sign-in could not be completed, so nothing was connected. Close this tab and choose Connect again in",
    },
  },
  sv: {
    connected: {
      title: "Ansluten",
      sentence: "Kontot är anslutet. Du kan stänga fliken och gå tillbaka till",
    },
    failed: {
      title: "Inte ansluten",
      sentence:
        "Inloggningen kunde inte slutföras, så ingenting anslöts. Stäng fliken och försök ansluta igen i",
    },
  },
  da: {
    connected: {
      title: "Forbundet",
      sentence: "Kontoen er forbundet. Du kan lukke fanen og vende tilbage til",
    },
    failed: {
      title: "Ikke forbundet",
      sentence:
        "Login kunne ikke gennemføres, så intet blev forbundet. Luk fanen, og prøv at forbinde igen i",
    },
  },
  nb: {
    connected: {
      title: "Tilkoblet",
      sentence: "Kontoen er koblet til. Du kan lukke fanen og gå tilbake til",
    },
    failed: {
      title: "Ikke tilkoblet",
      sentence:
        "Påloggingen kunne ikke fullføres, så ingenting ble koblet til. Lukk fanen og prøv å koble til igjen i",
    },
  },
  fi: {
    connected: {
      title: "Yhdistetty",
      sentence: "Tili on yhdistetty. Voit sulkea tämän välilehden ja palata sovellukseen",
    },
    failed: {
      title: "Ei yhdistetty",
      sentence:
        "Kirjautumista ei voitu viimeistellä, joten mitään ei yhdistetty. Sulje tämä välilehti ja valitse Yhdistä uudelleen sovelluksessa",
    },
  },
};
