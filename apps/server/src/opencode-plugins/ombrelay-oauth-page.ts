// Puts the app's name on the browser page that ends a connector's sign-in. The engine's own page
// names the engine, which the member has never heard of.
import { BUILD_BRAND_NAME } from "@ombrelay/foundation/build/build-settings";
import { resolveAppName } from "@ombrelay/foundation/build/display-name";
import { type Language, shippedLanguage } from "@ombrelay/types/languages";
import type { EnginePlugin } from "./engine-hooks.ts";
import { callLocalServer } from "./loopback-call.ts";

/**
 * One pair of texts for each way a sign-in can end.
 */
type Words = Record<"connected" | "failed", { title: string; text: string }>;

/**
 * Typed by `Language`, so a language added there doesn't compile until it has its texts here. The
 * names in braces are filled in by the hook below and must stay untranslated; `{error}` belongs
 * only in the failed texts.
 */
const WORDS: Record<Language, Words> = {
  en: {
    connected: {
      title: "{app} is connected to {server}",
      text: "You can close this page and go back to {app}.",
    },
    failed: {
      title: "{app} couldn't connect to {server}",
      text: "Go back to {app} and try again. The reason: {error}",
    },
  },
  sv: {
    connected: {
      title: "{app} är ansluten till {server}",
      text: "Du kan stänga sidan och gå tillbaka till {app}.",
    },
    failed: {
      title: "{app} kunde inte ansluta till {server}",
      text: "Gå tillbaka till {app} och försök igen. Orsaken: {error}",
    },
  },
  da: {
    connected: {
      title: "{app} er forbundet til {server}",
      text: "Du kan lukke siden og gå tilbage til {app}.",
    },
    failed: {
      title: "{app} kunne ikke oprette forbindelse til {server}",
      text: "Gå tilbage til {app}, og prøv igen. Årsagen: {error}",
    },
  },
  nb: {
    connected: {
      title: "{app} er koblet til {server}",
      text: "Du kan lukke siden og gå tilbake til {app}.",
    },
    failed: {
      title: "{app} kunne ikke koble til {server}",
      text: "Gå tilbake til {app} og prøv igjen. Årsaken: {error}",
    },
  },
  fi: {
    connected: {
      title: "{app} on yhdistetty palveluun {server}",
      text: "Voit sulkea tämän sivun ja palata {app} -sovellukseen.",
    },
    failed: {
      title: "{app} ei saanut yhteyttä palveluun {server}",
      text: "Palaa {app} -sovellukseen ja yritä uudelleen. Syy: {error}",
    },
  },
};

export const oauthPage: EnginePlugin = async () => ({
  async "oauth.page"({ server, error }, page) {
    // The page must also appear when the local server doesn't answer. The locale is then
    // undefined, and the texts fall back to English, as they do for a language without texts.
    const { locale } = await callLocalServer("/app/locale").catch(() => ({ locale: undefined }));
    // Compared with undefined, not tested for truth: an empty error text is still a failure, shown
    // with no reason after the colon.
    const outcome = error === undefined ? "connected" : "failed";
    const words = WORDS[shippedLanguage(locale) ?? "en"][outcome];
    const values = { app: resolveAppName({ baked: BUILD_BRAND_NAME }), server, error: error ?? "" };
    // All names are replaced in one pass, so a server called "{error}" keeps that name. The
    // replacement is a function because in a plain string, signs such as "$&" in an error message
    // would be read as patterns.
    const named = (text: string) =>
      text.replace(/\{(app|server|error)\}/g, (_, name: keyof typeof values) => values[name]);
    // The hook returns nothing; the engine's page changes through the object it passed in.
    page.title = named(words.title);
    page.text = named(words.text);
  },
});
