// The languages that both programs speak, each under its own name. Their texts are files beside the pages that show
// them: a language is offered where its file is.

/** Names by code, in the order of the player's settings. */
export const LANGUAGES: Readonly<Record<string, string>> = {
  en: 'English',
  ko: '한국어',
  ja: '日本語',
  'zh-tw': '繁體中文',
  es: 'Español',
  'pt-br': 'Português (Brasil)',
  fr: 'Français',
  de: 'Deutsch',
  it: 'Italiano',
  ru: 'Русский',
  id: 'Bahasa Indonesia',
  vi: 'Tiếng Việt',
  th: 'ไทย',
  tr: 'Türkçe',
  hi: 'हिन्दी',
};

/** The order in which an artist's site offers them. */
export const SITE_ORDER: readonly string[] = 'en ko ja de fr es it pt-br ru tr vi id th hi zh-tw'.split(' ');
