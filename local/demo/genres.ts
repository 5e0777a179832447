// Genres and moods of the demo service: the one table behind the catalog's labels and the service's genre list.

import type { Labels } from '../../app/common/snapshot.ts';

/**
 * Holds the demo's genres and moods as literal tables with English, Korean and Japanese names, and
 * turns them into one label table per language. Short rows are expanded into keyed objects when
 * the module loads; genreLabels then flattens the two genre levels into lookups by key. The keys
 * are the same in every language, and only the names differ. A genre or mood added to the tables
 * reaches all three languages without a change to the function.
 */
type Names = { en: string; ko: string; ja: string };
/**
 * Genres have exactly two levels: an entry in subs has a key and names but no subs of its own.
 */
export type Genre = { key: string; names: Names; subs: { key: string; names: Names }[] };

/**
 * Each sub row is read by position: key, English, Korean, Japanese. Swapping two names still
 * type-checks, since all four are strings. Without rows, subs is an empty array, so callers can
 * map over it unchecked.
 */
const genre = (
  key: string,
  en: string,
  ko: string,
  ja: string,
  subs: [string, string, string, string][] = [],
): Genre => ({
  key,
  names: { en, ko, ja },
  subs: subs.map(([sub, subEn, subKo, subJa]) => ({ key: sub, names: { en: subEn, ko: subKo, ja: subJa } })),
});

/**
 * Keys must be unique across both levels, because genreLabels puts main genres and subs into one
 * object, where a repeated key would overwrite the earlier name.
 */
export const GENRES: Genre[] = [
  genre('pop', 'Pop', '팝', 'ポップ', [
    ['citypop', 'City pop', '시티팝', 'シティポップ'],
    ['dreampop', 'Dream pop', '드림 팝', 'ドリームポップ'],
    ['indiepop', 'Indie pop', '인디 팝', 'インディーポップ'],
    ['hyperpop', 'Hyperpop', '하이퍼팝', 'ハイパーポップ'],
    ['kpop', 'K-pop', 'K팝', 'K-POP'],
    ['jpop', 'J-pop', 'J팝', 'J-POP'],
    ['frenchpop', 'French pop', '프렌치 팝', 'フレンチポップ'],
  ]),
  genre('ballad', 'Ballad', '발라드', 'バラード', [
    ['piano', 'Piano ballad', '피아노 발라드', 'ピアノバラード'],
    ['acoustic', 'Acoustic', '어쿠스틱', 'アコースティック'],
  ]),
  genre('rock', 'Rock', '록', 'ロック', [
    ['indierock', 'Indie rock', '인디 록', 'インディーロック'],
    ['shoegaze', 'Shoegaze', '슈게이즈', 'シューゲイザー'],
    ['postrock', 'Post-rock', '포스트 록', 'ポストロック'],
  ]),
  genre('hiphop', 'Hip-hop', '힙합', 'ヒップホップ', [
    ['boombap', 'Boom bap', '붐뱁', 'ブーンバップ'],
    ['trap', 'Trap', '트랩', 'トラップ'],
  ]),
  genre('rnb', 'R&B', 'R&B', 'R&B', [
    ['soul', 'Soul', '소울', 'ソウル'],
    ['neosoul', 'Neo soul', '네오 소울', 'ネオソウル'],
    ['funk', 'Funk', '펑크', 'ファンク'],
  ]),
  genre('electronic', 'Electronic', '일렉트로닉', 'エレクトロニック', [
    ['synthwave', 'Synthwave', '신스웨이브', 'シンセウェイヴ'],
    ['chiptune', 'Chiptune', '칩튠', 'チップチューン'],
    ['drumandbass', 'Drum and bass', '드럼 앤 베이스', 'ドラムンベース'],
    ['downtempo', 'Downtempo', '다운템포', 'ダウンテンポ'],
  ]),
  genre('house', 'House', '하우스', 'ハウス', [
    ['deephouse', 'Deep house', '딥 하우스', 'ディープハウス'],
    ['disco', 'Disco', '디스코', 'ディスコ'],
    ['techno', 'Techno', '테크노', 'テクノ'],
  ]),
  genre('jazz', 'Jazz', '재즈', 'ジャズ', [
    ['vocaljazz', 'Vocal jazz', '보컬 재즈', 'ボーカルジャズ'],
    ['swing', 'Swing', '스윙', 'スウィング'],
  ]),
  genre('lofi', 'Lo-fi', '로파이', 'ローファイ', [['chillhop', 'Chillhop', '칠합', 'チルホップ']]),
  genre('ambient', 'Ambient', '앰비언트', 'アンビエント', [['newage', 'New age', '뉴에이지', 'ニューエイジ']]),
  genre('folk', 'Folk', '포크', 'フォーク', [
    ['waltz', 'Waltz', '왈츠', 'ワルツ'],
    ['chanson', 'Chanson', '샹송', 'シャンソン'],
  ]),
  genre('latin', 'Latin', '라틴', 'ラテン', [
    ['bossanova', 'Bossa nova', '보사노바', 'ボサノヴァ'],
    ['bolero', 'Bolero', '볼레로', 'ボレロ'],
    ['cumbia', 'Cumbia', '쿰비아', 'クンビア'],
  ]),
  genre('classical', 'Classical', '클래식', 'クラシック', [
    ['neoclassical', 'Neoclassical', '네오클래식', 'ネオクラシカル'],
    ['chamber', 'Chamber music', '실내악', '室内楽'],
  ]),
  genre('cinematic', 'Cinematic', '시네마틱', 'シネマティック', [
    ['gamemusic', 'Game music', '게임 음악', 'ゲーム音楽'],
  ]),
  genre('metal', 'Metal', '메탈', 'メタル', [['postmetal', 'Post-metal', '포스트 메탈', 'ポストメタル']]),
  genre('world', 'World', '월드 뮤직', 'ワールド', [
    ['reggae', 'Reggae', '레게', 'レゲエ'],
    ['afrobeat', 'Afrobeat', '아프로비트', 'アフロビート'],
  ]),
];

/**
 * The const assertion keeps each row a tuple of four, so the destructuring below yields definite
 * strings.
 */
export const MOODS: { key: string; names: Names }[] = (
  [
    ['calm', 'Calm', '차분한', '穏やか'],
    ['cozy', 'Cozy', '포근한', 'ぬくもり'],
    ['dreamy', 'Dreamy', '몽환적인', '夢見心地'],
    ['tender', 'Tender', '다정한', 'やさしい'],
    ['warm', 'Warm', '따뜻한', 'あたたかい'],
    ['smooth', 'Smooth', '부드러운', 'なめらか'],
    ['night', 'Night', '밤', '夜'],
    ['lonely', 'Lonely', '외로운', '孤独'],
    ['sad', 'Sad', '슬픈', '切ない'],
    ['nostalgic', 'Nostalgic', '그리운', 'ノスタルジック'],
    ['dark', 'Dark', '어두운', 'ダーク'],
    ['restless', 'Restless', '들뜬', '落ち着かない'],
    ['sunny', 'Sunny', '화창한', '晴れやか'],
    ['cheerful', 'Cheerful', '명랑한', '陽気'],
    ['playful', 'Playful', '장난스러운', '遊び心'],
    ['energetic', 'Energetic', '신나는', 'エネルギッシュ'],
    ['hopeful', 'Hopeful', '희망찬', '希望'],
    ['romantic', 'Romantic', '로맨틱한', 'ロマンチック'],
    ['epic', 'Epic', '웅장한', '壮大'],
  ] as const
).map(([key, en, ko, ja]) => ({ key, names: { en, ko, ja } }));

/** The snapshot's label tables, one a language. */
export function genreLabels(): Record<string, Labels> {
  // Each main genre is followed by its subs; both have key and names, so one pass can label them
  // all.
  const all = GENRES.flatMap((main) => [main, ...main.subs]);
  // Main keys alone, in the order of GENRES.
  const main = GENRES.map((one) => one.key);
  // Leads from a sub's key to its main genre: citypop gives pop, neoclassical gives classical.
  // Main genres have no entry of their own.
  const p = Object.fromEntries(GENRES.flatMap((one) => one.subs.map((sub) => [sub.key, one.key])));
  const table = (language: keyof Names): Labels => ({
    g: Object.fromEntries(all.map((one) => [one.key, one.names[language]])),
    m: Object.fromEntries(MOODS.map((one) => [one.key, one.names[language]])),
    main,
    p,
  });
  // The three tables share the same main array and p object, so changing either through one
  // language would change it in all.
  return { en: table('en'), ko: table('ko'), ja: table('ja') };
}
