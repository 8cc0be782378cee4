// What the member is told while an older version's chats are still to come. Chats that are begun
// meanwhile keep them out, since the engine's two databases can't be merged.
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { Language } from "@ombrelay/types/languages";
import type { ShowMessageBox } from "../workspaces/archive/consent.ts";
import type { Move } from "./move.ts";

/**
 * Keyed by `Language`, so a language added to that type fails the type check until it has both
 * texts here. `message` states the problem, and `advice` must keep its warning to restart before a
 * new chat begins: once the new store has a session, the chats no longer count as owed.
 */
const WORDS: Record<Language, { message: string; advice: string }> = {
  en: {
    message: "Your chats from the older version could not be brought over yet.",
    advice:
      "They are still where they were, and the app tries again at its next start. Restart it before any new chat begins, including one from a scheduled task: the older chats can't be merged with new ones.",
  },
  sv: {
    message: "Dina chattar från den äldre versionen har inte kunnat flyttas över än.",
    advice:
      "De finns kvar där de var, och appen försöker igen nästa gång den startas. Starta om den innan någon ny chatt börjar, även en från en schemalagd uppgift: de äldre chattarna kan inte slås ihop med nya.",
  },
  da: {
    message: "Dine chats fra den ældre version kunne ikke overføres endnu.",
    advice:
      "De ligger stadig, hvor de var, og appen prøver igen, næste gang den startes. Genstart den, før en ny chat begynder, også en fra en planlagt opgave: De ældre chats kan ikke lægges sammen med nye.",
  },
  nb: {
    message: "Chattene dine fra den eldre versjonen kunne ikke overføres ennå.",
    advice:
      "De er fortsatt der de var, og appen prøver igjen neste gang den startes. Start den på nytt før noen ny chat begynner, også en fra en planlagt oppgave: De eldre chattene kan ikke slås sammen med nye.",
  },
  fi: {
    message: "Vanhemman version keskustelujasi ei voitu vielä siirtää.",
    advice:
      "Ne ovat tallella entisessä paikassaan, ja sovellus yrittää uudelleen, kun se seuraavan kerran käynnistetään. Käynnistä se uudelleen, ennen kuin uusia keskusteluja alkaa, myös ajastetuista tehtävistä: vanhempia keskusteluja ei voi yhdistää uusiin.",
  },
};

type Needs = { showMessageBox: ShowMessageBox; readLanguage(): Language };

/** Resolves once the member has read it. */
export async function tellOfOwedChats(
  move: Pick<Move, "whyChatsAreOwed">,
  { showMessageBox, readLanguage }: Needs,
): Promise<void> {
  // Ask only after the boot's run has ended, since a chats step that is still running is not
  // settled and could count as owed.
  const reason = await move.whyChatsAreOwed();
  // Compare with undefined, not by truthiness: an empty text means that chats are owed but the
  // failed step had no advice of its own, and the member must still be told.
  if (reason === undefined) return;
  const { message, advice } = WORDS[readLanguage()];
  // A reason such as "Close the other app." comes first, then a blank line and the general advice;
  // an empty one leaves the advice alone, without a gap above it.
  const detail = reason ? `${reason}\n\n${advice}` : advice;
  // A box that can't be shown is only logged, so the caller goes on as if it had been read.
  await showMessageBox({ type: "warning", message, detail }).catch((error: unknown) => {
    console.warn("[move] could not tell the member of the owed chats", messageOf(error));
  });
}
