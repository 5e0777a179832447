// The first artist of the demo: who she is, and her songs.
import type { DemoArtist, DemoSong } from './fill.ts';

/**
 * Titles double as keys: the album 'Blue Hour' below repeats them as typed text, so a song renamed
 * here has to be renamed there too, letter for letter. Songs without `words` carry the language
 * 'zxx', the standard code for no linguistic content; those with `words` name the language they
 * are sung in. Each `words` text is a template literal, so the string itself begins with a line
 * break and keeps the indentation of every line. The length of this list counts towards the total
 * that `makeSites` reports progress against. A folder that already has filled.json skips
 * `makeSites`, so edits here show only in a folder filled afresh.
 */
const songs: DemoSong[] = [
  {
    title: 'Salt',
    piece: 'quicksilver',
    cover: 'salt',
    genres: ['hyperpop', 'electronic'],
    langs: ['zxx'],
  },
  {
    title: 'Fog Signal',
    piece: 'hanabi-1998',
    cover: 'fog',
    genres: ['synthwave', 'electronic'],
    langs: ['zxx'],
  },
  {
    title: 'Low Tide Radio',
    piece: 'long-way-round',
    cover: 'low-tide-radio',
    genres: ['ambient'],
    langs: ['zxx'],
  },
  {
    title: 'Glasshouse',
    piece: 'praca-ao-meio-dia',
    cover: 'glasshouse',
    genres: ['bossanova', 'jazz'],
    langs: ['en'],
    words: `
      We grew a summer under glass
      And watered it with borrowed days
      The window wrote our names in breath
      And kept them when we went away
      You said that nothing green is late
      It only takes the longer stair
      So leave the door a little wide
      And let the afternoon in there
      Lemon leaf and copper rain
      Every pane a quiet sea
      If you ever lose the way
      Follow what is warm to me`,
  },
  {
    title: 'Petites tempêtes',
    piece: 'sonntag-im-park',
    cover: 'petites-tempetes',
    genres: ['folk', 'chanson'],
    langs: ['fr'],
    words: `
      Une tasse de travers
      Un chapeau qui prend la mer
      Trois fois rien, et la maison
      Tourne avec notre chanson
      Petites tempêtes
      Qui passent sans bruit
      Tu ris, tu t'arrêtes
      Et c'est reparti
      Le parapluie fait des vagues
      Le chat regarde le vent
      On danse autour de la table
      Comme on dansait à quinze ans`,
  },
  {
    title: 'Eleven Windows',
    piece: 'last-train',
    cover: 'eleven-windows',
    genres: ['drumandbass', 'electronic'],
    langs: ['en'],
    words: `
      Eleven windows still awake
      Somebody's kettle, somebody's break
      I count them going, I count them late
      A blue one waiting by the gate
      Run, run, run with the lights on
      Every floor is another song
      Hold the handle, hold the line
      Your little square is next to mine
      Run, run, run till the stairs end
      Every stranger was once a friend
      Ten are sleeping, one's on fire
      Leave it burning a little higher`,
  },
  {
    title: '너의 우산은 아직 여기',
    piece: 'la-siesta-larga',
    cover: 'umbrella',
    genres: ['ballad', 'soul'],
    langs: ['ko'],
    words: `
      비가 그친 지 오래인데
      너의 우산은 아직 여기
      현관 끝에 기대어 서서
      누굴 기다리는지 몰라
      빨간 동그라미 하나
      횡단보도를 건너가면
      나도 모르게 따라가다
      신호등 아래 멈춰 서
      돌려주지 못한 말들은
      마르지 않게 접어 둘게`,
  },
  {
    title: '海辺の電話',
    piece: 'night-aquarium',
    cover: 'umi-denwa',
    genres: ['citypop', 'dreampop'],
    langs: ['ja'],
    words: `
      海辺の電話が鳴っている
      誰も出ないまま 夏がゆく
      十円玉は もう冷たくて
      波の数だけ 数えてた
      もしもし そっちは何時ですか
      こちらは 夕焼けの途中です
      言えなかった ひとことだけ
      受話器の中に 残ってる
      もしもし 聞こえていますか
      灯台がひとつ まばたいた
      線の向こうは きっと朝で
      君は窓を 開けるでしょう
      切らないで もう少しだけ
      潮が満ちるまで このままで`,
  },
  {
    title: 'Paper Lanterns on the Breakwater (Live at the Old Customs House)',
    artist: 'Solenne Park & Juno Ahn',
    piece: 'harvest-slowly',
    cover: 'lanterns',
    genres: ['neoclassical', 'cinematic'],
    langs: ['zxx'],
  },
  {
    title: 'Le dernier tram pour la mer',
    piece: 'regarde-plus-longtemps',
    cover: 'tram',
    genres: ['deephouse', 'frenchpop'],
    langs: ['fr'],
    words: `
      Le dernier tram pour la mer
      N'a plus personne à son bord
      Il emporte la lumière
      Et je cours derrière encore
      Les vitrines se retirent
      Comme l'eau quand elle s'endort
      Le dernier tram pour la mer
      Connaît la ville par cœur
      Il s'arrête où l'on se perd
      Il repart avant les pleurs
      Garde-moi la place côté vent
      J'arrive, j'arrive, attends`,
  },
  {
    title: '밤배',
    piece: 'cloud-stop',
    cover: 'night-boat',
    genres: ['ballad', 'piano'],
    langs: ['ko'],
    words: `
      달이 물 위에 길을 놓으면
      작은 배 하나 떠나갑니다
      노 젓는 소리 잠든 마을에
      아무도 몰래 스며듭니다
      두고 온 것은 두고 온 대로
      불 켜진 창은 불 켜진 대로
      밤배야 천천히 가자
      아직은 새벽이 멀다
      젖은 소매에 별을 말리고
      네가 부르던 노래를 불러
      밤배야 천천히 가자
      아직은 네가 보인다`,
  },
  {
    title: 'Harbour Lights, Slowly',
    piece: 'umbrella-weather',
    cover: 'harbour-lights',
    genres: ['dreampop', 'lofi'],
    langs: ['en'],
    words: `
      The ferries are asleep in rows
      The café turned its chairs to stone
      You left a light on, I suppose
      So the dark would not feel so alone
      Harbour lights, slowly, slowly
      Say the things you never told me
      One for the kitchen, one for the key
      One for whoever you used to be
      And if the morning asks me why
      I'll say the tide was running late
      I'll say the lamps ran out of sky
      I'll say I didn't mind the wait`,
  },
];

/**
 * `openRoad` gives `name` to the member it adds, and `makeSites` uses it as the title of the site.
 * Each `main` in the menus is a genre that stands first in at least one song: 'citypop' in one,
 * 'ballad' in two, 'ambient' in one. 'Blue Hour' picks ten of the twelve songs in an order of its
 * own and leaves out 'Salt' and 'Petites tempêtes'. The second album follows the list by itself:
 * `map` makes a new array, so `reverse` turns only that copy round, and the album runs from
 * 'Harbour Lights, Slowly' back to 'Salt' while `songs` keeps its order.
 */
export const solenne: DemoArtist = {
  name: 'Solenne Park',
  country: 'KR',
  lang: 'en',
  description:
    'Night songs from a harbour town. I write in whatever language the song arrives in: Korean, French, Japanese, English. Headphones, low light, and a window if you have one.',
  footer: 'Made slowly, by the water.',
  art: 'art/site',
  banner: 'banner',
  profile: 'profile',
  color: '#9f6c5b',
  socials: [
    { key: 'youtube', url: 'https://www.youtube.com/@solennepark' },
    { key: 'instagram', url: 'https://www.instagram.com/solennepark' },
    { key: 'soundcloud', url: 'https://soundcloud.com/solennepark' },
    { key: 'bandcamp', url: 'https://solennepark.bandcamp.com' },
  ],
  menus: [
    { id: 'night', label: 'Night songs', main: 'citypop' },
    { id: 'ballads', label: 'Ballads', main: 'ballad' },
    { id: 'ambient', label: 'By the water', main: 'ambient' },
  ],
  songs,
  albums: [
    {
      title: 'Blue Hour',
      cover: 'blue-hour',
      songs: [
        'Harbour Lights, Slowly',
        '밤배',
        'Fog Signal',
        'Le dernier tram pour la mer',
        'Glasshouse',
        '海辺の電話',
        'Eleven Windows',
        '너의 우산은 아직 여기',
        'Paper Lanterns on the Breakwater (Live at the Old Customs House)',
        'Low Tide Radio',
      ],
    },
    { title: 'Low Tide Radio', cover: 'low-tide-radio', songs: songs.map((song) => song.title).reverse() },
  ],
};
