// Which languages have texts. Nobody can list a folder of static files, so the build writes down what it found.

/** The languages by the folder that their packs are in. */
declare const LANGUAGE_PACKS: Readonly<Record<'lang' | 'lang-admin' | 'lang-help', readonly string[]>>;

export const packs = LANGUAGE_PACKS;
