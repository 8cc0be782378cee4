// The notifications' words in each language. A run's title is the task's name followed by its word.
import { type Language, shippedLanguage } from "@ombrelay/types/languages";

/**
 * The shape that the other languages are checked against. The values widen to plain strings, so a
 * translation may use its own words but must have the same keys. A key added here is a type error
 * in `TEXTS` until each language has it.
 */
const en = {
  needs_permission: "needs you",
  failed: "failed",
  completed: "is done",
  needs_permission_body: "Open the chat to allow what it asked for.",
  failed_body: "Open the chat to see what went wrong.",
  failed_without_chat_body: "Open the task to see what went wrong.",
  completed_body: "Open the chat to see the result.",
  saved_title: "Scheduled tasks",
  saved_body: "Runs that finish or need you will appear here as notifications.",
};

/**
 * `Record` asks for an entry for each `Language`, so a language added to that type doesn't compile
 * before its texts are here. An entry must have all nine keys of `en`, and an unknown key is
 * refused as well.
 */
const TEXTS: Record<Language, typeof en> = {
  en,
  sv: {
    needs_permission: "behöver dig",
    failed: "misslyckades",
    completed: "är klar",
    needs_permission_body: "Öppna chatten för att tillåta det den bad om.",
    failed_body: "Öppna chatten för att se vad som gick fel.",
    failed_without_chat_body: "Öppna uppgiften för att se vad som gick fel.",
    completed_body: "Öppna chatten för att se resultatet.",
    saved_title: "Schemalagda uppgifter",
    saved_body: "Körningar som är klara eller behöver dig visas här som aviseringar.",
  },
  da: {
    needs_permission: "har brug for dig",
    failed: "mislykkedes",
    completed: "er færdig",
    needs_permission_body: "Åbn chatten for at tillade det, den bad om.",
    failed_body: "Åbn chatten for at se, hvad der gik galt.",
    failed_without_chat_body: "Åbn opgaven for at se, hvad der gik galt.",
    completed_body: "Åbn chatten for at se resultatet.",
    saved_title: "Planlagte opgaver",
    saved_body: "Kørsler, der er færdige eller har brug for dig, vises her som notifikationer.",
  },
  nb: {
    needs_permission: "trenger deg",
    failed: "mislyktes",
    completed: "er ferdig",
    needs_permission_body: "Åpne chatten for å tillate det den ba om.",
    failed_body: "Åpne chatten for å se hva som gikk galt.",
    failed_without_chat_body: "Åpne oppgaven for å se hva som gikk galt.",
    completed_body: "Åpne chatten for å se resultatet.",
    saved_title: "Planlagte oppgaver",
    saved_body: "Kjøringer som er ferdige eller trenger deg, vises her som varsler.",
  },
  fi: {
    needs_permission: "tarvitsee sinua",
    failed: "epäonnistui",
    completed: "on valmis",
    needs_permission_body: "Avaa keskustelu ja salli se, mitä se pyysi.",
    failed_body: "Avaa keskustelu nähdäksesi, mikä meni pieleen.",
    failed_without_chat_body: "Avaa tehtävä nähdäksesi, mikä meni pieleen.",
    completed_body: "Avaa keskustelu nähdäksesi tuloksen.",
    saved_title: "Ajastetut tehtävät",
    saved_body: "Ajot, jotka ovat valmiita tai tarvitsevat sinua, näkyvät täällä ilmoituksina.",
  },
};

/**
 * A locale for which `shippedLanguage` finds nothing gets English, so a caller needs no fallback
 * of its own. With "sv" found, `completed` is "är klar"; with nothing found it is "is done". The
 * result is the shared table entry and not a copy, so a caller must not change it.
 */
export const textsFor = (locale?: string) => TEXTS[shippedLanguage(locale) ?? "en"];
