// The global through which the site's scripts find one another, since each is a classic script of its own. The members
// here are those of the texts; every other script declares its own beside its code.
import type { TextParams, TextTable } from '../../../../common/texts.ts';

/** An error as the site answers it: the code is a text key. */
export interface SiteError {
  code?: string;
  params?: TextParams;
}

declare global {
  interface TvrGlobal {
    /** The offered languages with their own names, in the order of the language chooser. */
    LANGS: Record<string, string>;
    /** Version of the language packs. */
    V: string;
    /** Where the chosen language is kept in the browser. */
    STORE_KEY: string;
    strings: Record<string, TextTable>;
    /** The language shown. */
    lang: string;
    addLang(code: string, table: TextTable, name?: string): void;
    t(key: string, params?: TextParams): string;
    /** A counted text: `key` is the part before `.one`, `.other` and so on. */
    tn(key: string, n: number, params?: TextParams): string;
    errText(error?: SiteError | null): string;
    pickLang(siteDefault: string): string;
    loadLang(code: string): Promise<boolean>;
    setLang(code: string, remember?: boolean): Promise<string>;
    langSelect(box: HTMLElement | null | undefined, after: () => void): void;
    missingKeys(code?: string): string[];
  }

  var TVR: TvrGlobal;
}
