// The globals that the site's scripts share. Each is a classic script of its own, so this is how they find one another.
import type { PageData } from '../../../src/page/pagedata-types.ts';

/** Texts by key. */
export type TextTable = Record<string, string>;
export type TextParams = Record<string, string | number | null | undefined>;

/** An error as the site answers it: the code is a text key. */
export interface SiteError {
  code?: string;
  params?: TextParams;
}

declare global {
  /** Grows by the members of each further script, which declares them beside its own code. */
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

    /** Set by the visitor page. */
    data?: PageData;
    genreName?(key: string): string;
    render?(keep?: boolean): void;
  }

  /** The mini-games, once their script is there. */
  interface TvrGames {
    open(options: {
      box: HTMLElement;
      base: string;
      rank: { r: string; rt: string; w: string } | null;
      /** Seven levels of the music, from 0 to 1. */
      levels(): number[];
      onClose(): void;
    }): void;
    pause(): void;
    close(quiet?: boolean): void;
    /** A game's panel is up, and whether its game is over. */
    active: boolean;
    ended: boolean;
  }

  var TVR: TvrGlobal;
  var TVR_GAMES: TvrGames | undefined;
}
