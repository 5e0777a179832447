// The artists that open the demo catalog, written by hand. What a list of songs leaves open is filled in by the catalog.

import type { Picture } from './catalog.ts';

/**
 * One shape for two sources: the entries written out below and the artists that the catalog makes
 * up when these run out. `addArtist` turns both into a site, albums and songs in the same way, so
 * a new field needs a value on both sides or has to be optional.
 */
export type Artist = {
  /**
   * Stands unchanged on the site and on each song. The address takes only its Latin letters, with
   * accents dropped: `Kleine Fähre` gives `kleine-fahre`, while `青猫電報` leaves nothing and falls
   * back to `artist-jp`. A recording belongs to the artist only if its `artist` equals this name
   * to the letter.
   */
  name: string;
  /**
   * Two capital letters for the country. They go to the site as they are, and in small letters
   * into the address of an artist whose name has no Latin ones.
   */
  cc: string;
  /**
   * Has to be a key of `TONGUES`, because titles that the lists below leave open are drawn from
   * the words of that language. It is also the language of the songs, save for the wordless ones
   * and those with a recording of their own.
   */
  language: string;
  /**
   * The order counts: the first genre decides in which genre chart a song stands and which
   * playlists it fits. About three songs in ten get the list turned round, so `lofi, jazz` also
   * puts some songs under jazz. The list must not be empty, since the charts read its first entry.
   */
  genres: string[];
  /**
   * Shown in the large size on the site, and the source of the site's colour. It is used as given
   * and not dealt from the deck of covers, so the same motif may also turn up on an album.
   */
  portrait: Picture;
  /**
   * Goes to the site as its description, word for word; nothing translates or shortens it, so it
   * is written in whatever language the artist would use.
   */
  about: string;
  /**
   * `size` rules, not the length of `songs`: the titles listed come first and the places after
   * them get new ones. `Deep End` has size 6 and three titles, so three more are made; titles
   * beyond `size` would be left out. The first song and the one named like the album carry the
   * album's cover, the others do so in about half of the albums.
   */
  albums: { title: string; cover: Picture; size: number; songs: string[]; about?: string }[];
  /**
   * Songs outside the albums, added after them, each with a made-up title, a release date of its
   * own and a cover from the deck. In a small catalog the limit on songs can cut them short or
   * leave them out.
   */
  singles: number;
  /** The share of songs without words. */
  wordless: number;
};

/**
 * Shortens the entries below. Hue 0 leaves the colours as they are, so the tint is read straight
 * from the table in the catalog; a name missing in that table gets a plain grey instead.
 */
const art = (name: string, hue = 0): Picture => ({ art: name, hue });

/**
 * The place in this list is part of the result: it gives the artist its id, counted from 1001, and
 * its own sequence of chance. Moving or inserting an entry therefore changes the artists after it,
 * and a longer list takes the places of made-up ones. Together the entries hold 215 songs, 27 of
 * them from the first artist, so a catalog of up to 215 songs has no made-up artist, and in one of
 * 900 they begin with song 216.
 */
export const ARTISTS: Artist[] = [
  {
    name: 'Sora Vale',
    cc: 'KR',
    language: 'ko',
    genres: ['citypop', 'dreampop'],
    portrait: art('portrait'),
    about:
      'Songs for closing time. Written between midnight and the first train, in Seoul and wherever the sea is near.',
    albums: [
      {
        title: '밤의 수족관',
        cover: art('aquarium'),
        size: 9,
        songs: [
          '파도 소리로 시작해',
          '밤의 수족관',
          'Glass Between Us',
          '해파리의 왈츠',
          'Closing Time, Blue Hall',
          '네가 잠든 사이에 물이 차오르면',
          'Deep End',
          '출구는 왼쪽입니다',
          '첫차',
        ],
        about:
          'Nine songs for the hour when the lights go off and the tanks stay on. Recorded in one week of rain, sung to fish that had heard it all before.',
      },
      { title: 'Deep End', cover: art('pool'), size: 6, songs: ['튜브 하나, 우리 둘', '물 위의 그림자', 'Lifeguard'] },
      {
        title: 'Closing Time',
        cover: art('rain'),
        size: 7,
        songs: ['마지막 손님', '의자를 올리며', 'One for the Road, One for the Rain'],
      },
    ],
    singles: 5,
    wordless: 0,
  },
  {
    name: 'Low Orchard',
    cc: 'GB',
    language: 'en',
    genres: ['lofi', 'jazz'],
    portrait: art('ridges'),
    about: 'Two brothers, an upright piano and the weather report. New tapes whenever it rains.',
    albums: [
      {
        title: 'Umbrella Weather',
        cover: art('ridges'),
        size: 8,
        songs: ['Umbrella Weather', 'Apples on the Sill', 'Slow Kettle', 'The Dog Knows the Way', 'Fog Delay'],
        about: 'Eight small tunes for wet afternoons. Nothing here is in a hurry.',
      },
    ],
    singles: 4,
    wordless: 0.5,
  },
  {
    name: '青猫電報',
    cc: 'JP',
    language: 'ja',
    genres: ['drumandbass', 'jpop'],
    portrait: art('facade'),
    about: '終電と始発のあいだの音楽。東京、団地の四階から。',
    albums: [
      {
        title: '真夜中の窓',
        cover: art('facade'),
        size: 8,
        songs: ['終電まで', '真夜中の窓', '四階のベランダ', '向かいの部屋の青い光', 'エレベーターは来ない'],
        about: '窓ひとつにつき一曲。八つの部屋、八つの夜。',
      },
      { title: '紺碧', cover: art('waves'), size: 6, songs: ['紺碧', '波の数え方', '海まで二駅'] },
    ],
    singles: 4,
    wordless: 0.1,
  },
  {
    name: 'Cherry Bureau',
    cc: 'US',
    language: 'en',
    genres: ['indiepop', 'disco'],
    portrait: art('cherries'),
    about: 'Office romance, filed alphabetically. Pop songs with stamps on them.',
    albums: [
      {
        title: 'Sweet Trouble',
        cover: art('cherries'),
        size: 9,
        songs: ['Sweet Trouble', 'Lipstick Memo', 'Out of Office', 'Two Straws', 'Please Sign Here'],
      },
    ],
    singles: 3,
    wordless: 0,
  },
  {
    name: 'Paloma Kern',
    cc: 'MX',
    language: 'es',
    genres: ['soul', 'bolero'],
    portrait: art('p-ray'),
    about: 'Boleros para quien se levanta tarde. Voz, guitarra y persianas a medio bajar.',
    albums: [
      {
        title: 'La siesta larga',
        cover: art('blinds'),
        size: 7,
        songs: ['La siesta larga', 'Persianas', 'Hielo en el vaso', 'No contestes todavía'],
      },
    ],
    singles: 3,
    wordless: 0,
  },
  {
    name: 'Saltglass',
    cc: 'IE',
    language: 'en',
    genres: ['ambient'],
    portrait: art('ocean'),
    about: 'Long pieces for short days. Field recordings from one harbour, year after year.',
    albums: [
      {
        title: 'The Long Way Round the Harbour',
        cover: art('moon2'),
        size: 5,
        songs: ['The Long Way Round the Harbour', 'Ropes, Bells', 'A Gull Considers It', 'Slack Water'],
        about: 'One walk, recorded five times.',
      },
    ],
    singles: 2,
    wordless: 1,
  },
  {
    name: 'Os Telhados',
    cc: 'BR',
    language: 'pt',
    genres: ['bossanova', 'latin'],
    portrait: art('arch'),
    about: 'Violão, pandeiro e a vista do último andar. Gravado sempre antes do almoço.',
    albums: [
      {
        title: 'Praça ao meio-dia',
        cover: art('arch'),
        size: 8,
        songs: ['Praça ao meio-dia', 'Sombra de graça', 'O pombo e o domingo', 'Escada para o mar'],
      },
    ],
    singles: 3,
    wordless: 0.1,
  },
  {
    name: 'Velvet Antenna',
    cc: 'CA',
    language: 'en',
    genres: ['chiptune', 'hyperpop'],
    portrait: art('orbs'),
    about: 'Tiny computers, large feelings.',
    albums: [
      {
        title: 'Quicksilver',
        cover: art('chrome'),
        size: 7,
        songs: ['Quicksilver', 'Insert Coin, Insert Heart', 'Boss Level Crush', 'Low Battery Lullaby'],
      },
    ],
    singles: 3,
    wordless: 0.6,
  },
  {
    name: 'Mirabelle Noir',
    cc: 'FR',
    language: 'fr',
    genres: ['deephouse', 'frenchpop'],
    portrait: art('iris'),
    about: 'Des chansons pour danser sans allumer la lumière.',
    albums: [
      {
        title: 'Carmine',
        cover: art('flower'),
        size: 8,
        songs: ['Regarde plus longtemps', 'Carmine', 'Velours, minuit', 'Le vestiaire', 'Encore une, et je pars'],
      },
    ],
    singles: 4,
    wordless: 0.1,
  },
  {
    name: 'Kleine Fähre',
    cc: 'DE',
    language: 'de',
    genres: ['folk', 'waltz'],
    portrait: art('riso'),
    about: 'Fünf Leute, ein Akkordeon, immer am Wasser. Wir legen pünktlich ab.',
    albums: [
      {
        title: 'Sonntag im Park',
        cover: art('riso'),
        size: 9,
        songs: [
          'Sonntag im Park',
          'Drei Kugeln Eis',
          'Der Drachen will nach Dänemark',
          'Walzer für Omas Fahrrad',
          'Letzte Überfahrt',
        ],
      },
    ],
    singles: 2,
    wordless: 0.1,
  },
  {
    name: '여름정류장',
    cc: 'KR',
    language: 'ko',
    genres: ['ballad', 'piano'],
    portrait: art('clouds'),
    about: '버스를 기다리는 동안 부르는 노래. 다음 차는 천천히 옵니다.',
    albums: [
      {
        title: '구름 위의 정류장',
        cover: art('clouds'),
        size: 7,
        songs: ['구름 위의 정류장', '다음 버스는 가을', '양산을 접고', '그늘 반 뼘'],
      },
    ],
    singles: 4,
    wordless: 0,
  },
  {
    name: 'Hanabi Club',
    cc: 'JP',
    language: 'ja',
    genres: ['synthwave', 'electronic'],
    portrait: art('streaks'),
    about: 'Summer nights on cassette. Every song ends with a drive home.',
    albums: [
      {
        title: 'Hanabi, 1998',
        cover: art('streaks'),
        size: 8,
        songs: ['Hanabi, 1998', 'Route 134', 'Vending Machine Glow', '帰り道のテールランプ', 'Rewind the River'],
      },
    ],
    singles: 3,
    wordless: 0.6,
  },
  {
    name: 'Reykavel',
    cc: 'NO',
    language: 'en',
    genres: ['neoclassical', 'cinematic'],
    portrait: art('moon'),
    about: 'Strings, breath and a very patient piano.',
    albums: [
      {
        title: 'Harvest, Slowly',
        cover: art('moon'),
        size: 6,
        songs: ['Harvest, Slowly', 'The Barn Holds the Light', 'Second Frost', 'What the Field Remembers'],
      },
    ],
    singles: 2,
    wordless: 1,
  },
  {
    name: 'Oyelle',
    cc: 'GB',
    language: 'en',
    genres: ['neosoul', 'rnb'],
    portrait: art('p-violet'),
    about: 'Slow songs with good shoes on.',
    albums: [
      {
        title: 'Violet Hour',
        cover: art('silk'),
        size: 9,
        songs: ['Violet Hour', 'Satin Logic', 'Take the Stairs with Me', 'Borrowed Perfume', 'Goodnight, Twice'],
      },
    ],
    singles: 4,
    wordless: 0,
  },
  {
    name: 'Amaru Dune',
    cc: 'PE',
    language: 'es',
    genres: ['downtempo', 'cumbia'],
    portrait: art('dunes'),
    about: 'Música para cruzar el desierto sin prisa.',
    albums: [
      {
        title: 'Caravan to Nowhere',
        cover: art('dunes'),
        size: 7,
        songs: ['Caravan to Nowhere', 'Sombra de nadie', 'Agua en la radio', 'Duna tras duna'],
      },
    ],
    singles: 2,
    wordless: 0.4,
  },
  {
    name: 'Hana Reve',
    cc: 'JP',
    language: 'ja',
    genres: ['dreampop', 'jpop'],
    portrait: art('flower'),
    about: '花の名前でできた歌。ときどき英語、だいたい雨。',
    albums: [
      {
        title: '花火のあとで',
        cover: art('clouds2'),
        size: 8,
        songs: [
          '花火のあとで',
          'Paper Moon Laundry',
          'はなればなれのラジオ',
          'Soft Machines for Sleeping',
          '白い傘、青い傘',
        ],
      },
    ],
    singles: 4,
    wordless: 0,
  },
  {
    name: 'Johana Brandt',
    cc: 'DE',
    language: 'de',
    genres: ['indierock', 'rock'],
    portrait: art('p-sun'),
    about: 'Gitarre laut, Stimme leise. Hamburg, Probenraum 3.',
    albums: [
      {
        title: 'Halb vier im Kiosk',
        cover: art('papercut'),
        size: 8,
        songs: ['Halb vier im Kiosk', 'Du hast noch meinen Schal', 'Laut genug', 'Kein Netz am Strand'],
      },
    ],
    singles: 2,
    wordless: 0,
  },
  {
    name: 'Ohana Tapes',
    cc: 'US',
    language: 'en',
    genres: ['chillhop', 'hiphop'],
    portrait: art('papercut2'),
    about: 'Beats from a garage with the door open.',
    albums: [
      {
        title: 'Driveway Sessions',
        cover: art('orbs2'),
        size: 8,
        songs: [
          'Driveway Sessions',
          'Sprinkler Loop',
          'Garage Door, Half Open',
          'Neighbour’s Guitar',
          'Popsicle Budget',
        ],
      },
    ],
    singles: 3,
    wordless: 0.7,
  },
];
