// The texts of the tray, its balloons and notifications, and of the application menu on macOS.
import { settings } from '../program/settings.ts';

/**
 * The fallback for languages without a table, and the source of the permitted keys.
 */
const EN = {
  open: 'Open Tavrin Player',
  quit: 'Quit Tavrin Player',
  quitWork: 'Quit now (stops the current work)',
  play: 'Play / Pause',
  next: 'Next song',
  publish: 'Uploading songs… ({d}/{t})',
  sitemake: 'Making your site…',
  done: 'Finished. Tavrin is closing.',
  tip: 'Tavrin keeps working here until it finishes. Right-click to open or quit.',
  trayTip: 'Tavrin is still here — your music keeps playing. Click this icon to open it again.',
};
/**
 * Derived from the English texts, so a table that lacks a key fails the type check.
 */
type Texts = typeof EN;

/**
 * The placeholders must keep their names in translation: `{d}` and `{t}` are filled from the
 * fields of the same names in the tray's `pubProg`.
 */
const TRAY_TXT: Record<string, Texts> = {
  ko: {
    open: 'Tavrin Player 열기',
    quit: 'Tavrin Player 끄기',
    quitWork: '지금 끄기 (하던 작업 멈춤)',
    play: '재생 / 일시정지',
    next: '다음 곡',
    publish: '곡을 올리는 중… ({d}/{t})',
    sitemake: '내 사이트를 만드는 중…',
    done: '작업을 마쳤어요. Tavrin 를 끕니다.',
    tip: '작업이 끝날 때까지 여기서 계속해요. 오른쪽 클릭으로 열거나 끌 수 있어요.',
    trayTip: 'Tavrin 가 여기 있어요 — 음악은 계속 나와요. 이 아이콘을 누르면 다시 열려요.',
  },
  ja: {
    open: 'Tavrin Player を開く',
    quit: 'Tavrin Player を終了',
    quitWork: '今すぐ終了（作業を止める）',
    play: '再生 / 一時停止',
    next: '次の曲',
    publish: '曲をアップロード中…（{d}/{t}）',
    sitemake: 'サイトを作成中…',
    done: '作業が終わりました。Tavrin を終了します。',
    tip: '作業が終わるまでここで続けます。右クリックで開く・終了できます。',
    trayTip: 'Tavrin はここにいます — 音楽は流れ続けます。このアイコンを押すと開きます。',
  },
};

/**
 * The order is a contract: `menuLabels` takes the labels apart by position, and each list in
 * `MENU_TXT` has to follow it.
 */
const EN_MENU = ['About', 'Hide', 'Hide Others', 'Show All', 'Edit', 'Window'] as const;
const MENU_TXT: Record<string, readonly string[]> = {
  ko: ['정보', '가리기', '기타 가리기', '모두 보기', '편집', '윈도우'],
  ja: ['について', '隠す', 'ほかを隠す', 'すべてを表示', '編集', 'ウインドウ'],
};

/** The tray text in the settings' language. */
export function tt(key: keyof Texts, params: Record<string, number> = {}): string {
  // The language is read at each call, so a change shows in the next text built; texts already
  // handed to the tray stay until they are set again.
  const text = (TRAY_TXT[settings().lang] ?? EN)[key];
  // With d = 3 and t = 12, `({d}/{t})` becomes `(3/12)`. A zero is filled in too, while a
  // placeholder without a value stays as it is written.
  return text.replace(/\{(\w+)\}/g, (whole, name) => String(params[name] ?? whole));
}

/** The labels of the application menu; About and Hide carry the program's name where the language puts it. */
export function menuLabels(lang: string, program: string) {
  // Undefined for a language without a list. That picks the English labels and also the English
  // word order below.
  const own = MENU_TXT[lang];
  const [about, hide, hideOthers, showAll, edit, window] = own ?? EN_MENU;
  // Gives `Player 정보` from an own list, but `About Player` from the English one.
  const named = (label = '') => (own ? `${program} ${label}` : `${label} ${program}`);
  return { about: named(about), hide: named(hide), hideOthers, showAll, edit, window };
}
