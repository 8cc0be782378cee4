// What an archive can't do without the member's yes.
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import type { Language } from "@ombrelay/types/languages";
import { shownName } from "@ombrelay/types/shown-text";
import type { MessageBoxOptions } from "electron";

export type ShowMessageBox = (options: MessageBoxOptions) => Promise<{ response: number }>;

/** More would push the buttons off the screen. */
const MAX_NAMES_SHOWN = 20;
const [CANCEL, IMPORT] = [0, 1];

const { displayName } = APP_IDENTITY;

type Question = { message: string; detail: string };
type Words = {
  /** The engine will run them. */
  plugins: Question;
  /** Skills and commands aren't a project's own, so an archive for a new project meets those in use. */
  replaced: Question;
  buttons: [cancel: string, import: string];
  more(count: number): string;
};

const WORDS: Record<Language, Words> = {
  en: {
    plugins: {
      message: "This archive contains plugins. Import them?",
      detail: `Plugins are programs that ${displayName} runs in every project, with access to your files. Import them only if you trust whoever made this archive.`,
    },
    replaced: {
      message: "This archive replaces files that you already have. Import it?",
      detail:
        "Skills, commands and agents apply to all your projects. In place of these files you would get the archive's, and yours would be lost.",
    },
    buttons: ["Cancel", "Import"],
    more: (count) => `and ${count} more`,
  },
  sv: {
    plugins: {
      message: "Arkivet innehåller insticksprogram. Vill du importera dem?",
      detail: `Insticksprogram är program som ${displayName} kör i alla projekt, med åtkomst till dina filer. Importera dem bara om du litar på den som har gjort arkivet.`,
    },
    replaced: {
      message: "Arkivet ersätter filer som du redan har. Vill du importera det?",
      detail:
        "Färdigheter, kommandon och agenter gäller i alla dina projekt. I stället för de här filerna skulle du få arkivets, och dina skulle gå förlorade.",
    },
    buttons: ["Avbryt", "Importera"],
    more: (count) => `och ${count} till`,
  },
  da: {
    plugins: {
      message: "Arkivet indeholder plugins. Vil du importere dem?",
      detail: `Plugins er programmer, som ${displayName} kører i alle projekter, med adgang til dine filer. Importér dem kun, hvis du stoler på den, der har lavet arkivet.`,
    },
    replaced: {
      message: "Arkivet erstatter filer, som du allerede har. Vil du importere det?",
      detail:
        "Færdigheder, kommandoer og agenter gælder for alle dine projekter. I stedet for disse filer ville du få arkivets, og dine ville gå tabt.",
    },
    buttons: ["Annuller", "Importér"],
    more: (count) => `og ${count} til`,
  },
  nb: {
    plugins: {
      message: "Arkivet inneholder programtillegg. Vil du importere dem?",
      detail: `Programtillegg er programmer som ${displayName} kjører i alle prosjekter, med tilgang til filene dine. Importer dem bare hvis du stoler på den som har laget arkivet.`,
    },
    replaced: {
      message: "Arkivet erstatter filer som du allerede har. Vil du importere det?",
      detail:
        "Ferdigheter, kommandoer og agenter gjelder for alle prosjektene dine. I stedet for disse filene får du arkivets, og dine går tapt.",
    },
    buttons: ["Avbryt", "Importer"],
    more: (count) => `og ${count} til`,
  },
  fi: {
    plugins: {
      message: "Arkistossa on liitännäisiä. Tuodaanko ne?",
      detail: `Liitännäiset ovat ohjelmia, jotka ${displayName} suorittaa kaikissa projekteissa ja joilla on pääsy tiedostoihisi. Tuo ne vain, jos luotat arkiston tekijään.`,
    },
    replaced: {
      message: "Arkisto korvaa tiedostoja, jotka sinulla jo on. Tuodaanko se?",
      detail:
        "Taidot, komennot ja agentit ovat käytössä kaikissa projekteissasi. Näiden tiedostojen tilalle tulisivat arkiston tiedostot, ja omasi menetettäisiin.",
    },
    buttons: ["Peruuta", "Tuo"],
    more: (count) => (count === 1 ? "ja 1 muu" : `ja ${count} muuta`),
  },
};

const REFUSED = {
  plugins: "Nothing was imported, because the archive's plugins were not accepted",
  replaced: "Nothing was imported, because the archive would have replaced files",
};

/** Throws unless the member agrees to the named files. */
export async function requireConsent(
  subject: keyof typeof REFUSED,
  names: string[],
  { showMessageBox, language }: { showMessageBox: ShowMessageBox; language: Language },
) {
  if (names.length === 0) return;
  const { [subject]: question, buttons, more } = WORDS[language];
  const lines = names.slice(0, MAX_NAMES_SHOWN).map(shownName);
  if (names.length > lines.length) lines.push(more(names.length - lines.length));
  const { response } = await showMessageBox({
    type: "warning",
    message: question.message,
    detail: [question.detail, "", ...lines].join("\n"),
    buttons,
    defaultId: CANCEL,
    cancelId: CANCEL,
    noLink: true,
  });
  if (response !== IMPORT) throw new Error(REFUSED[subject]);
}
