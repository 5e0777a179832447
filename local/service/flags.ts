// Flags of the countries that the demo's artists come from, drawn from a few shapes. `h` and `v` are stripes from the
// top or the left with an optional weight before a star (`2*#fff`); what follows is drawn over them on 120 × 90.

const FLAGS: Record<string, string> = {
  ar: 'h #74acdf #fff #74acdf|disc 60 45 9 #f6b40e',
  at: 'h #c8102e #fff #c8102e',
  au: 'h #012169|jack|star 30 69 10 #fff|star 90 16 6 #fff|star 74 38 6 #fff|star 105 34 6 #fff|star 90 74 7 #fff',
  be: 'v #000 #fdda24 #ef3340',
  br: 'h #009739|path M60,8 L112,45 L60,82 L8,45Z #fedd00|disc 60 45 19 #012169',
  ca: 'v #d80621 2*#fff #d80621|path M60,18 L66,31 L74,27 L71,44 L83,39 L80,49 L66,60 L61,59 L61,74 L59,74 L59,59 L54,60 L40,49 L37,39 L49,44 L46,27 L54,31Z #d80621',
  ch: 'h #da291c|path M53,20 h14 v18 h18 v14 h-18 v18 h-14 v-18 h-18 v-14 h18Z #fff',
  cl: 'h #fff #da291c|path M0,0 h45 v45 h-45Z #0032a0|star 22 23 11 #fff',
  cn: 'h #ee1c25|star 25 25 15 #ff0|star 49 10 5 #ff0|star 57 21 5 #ff0|star 57 35 5 #ff0|star 49 46 5 #ff0',
  co: 'h 2*#fcd116 #003893 #ce1126',
  cz: 'h #fff #d7141a|path M0,0 L56,45 L0,90Z #11457e',
  de: 'h #000 #d00 #ffce00',
  dk: 'h #c8102e|nordic #fff 14',
  ee: 'h #0072ce #000 #fff',
  es: 'h #aa151b 2*#f1bf00 #aa151b',
  fi: 'h #fff|nordic #002f6c 20',
  fr: 'v #000091 #fff #e1000f',
  gb: 'h #012169|union',
  gr: 'h #0d5eaf #fff #0d5eaf #fff #0d5eaf #fff #0d5eaf #fff #0d5eaf|path M0,0 h50 v50 h-50Z #0d5eaf|path M20,0 h10 v20 h20 v10 h-20 v20 h-10 v-20 h-20 v-10 h20Z #fff',
  hu: 'h #ce2939 #fff #477050',
  id: 'h #ce1126 #fff',
  ie: 'v #169b62 #fff #ff883e',
  in: 'h #f93 #fff #128807|ring 60 45 11 #000080',
  is: 'h #02529c|nordic #fff 22|nordic #dc1e35 10',
  it: 'v #008c45 #f4f9ff #cd212a',
  jp: 'h #fff|disc 60 45 27 #bc002d',
  kr: 'h #fff|taeguk',
  mx: 'v #006341 #fff #ce1126|disc 60 45 8 #8c6239',
  ng: 'v #008751 #fff #008751',
  nl: 'h #ae1c28 #fff #21468b',
  no: 'h #ba0c2f|nordic #fff 22|nordic #00205b 11',
  nz: 'h #012169|jack|star 90 18 7 #c8102e|star 75 38 7 #c8102e|star 105 34 7 #c8102e|star 90 72 8 #c8102e',
  pe: 'v #d91023 #fff #d91023',
  ph: 'h #0038a8 #ce1126|path M0,0 L72,45 L0,90Z #fff|disc 24 45 11 #fcd116',
  pl: 'h #fff #dc143c',
  pt: 'v 2*#046a38 3*#da291c|disc 48 45 15 #ffe900|disc 48 45 9 #da291c',
  ro: 'v #002b7f #fcd116 #ce1126',
  ru: 'h #fff #0039a6 #d52b1e',
  se: 'h #006aa7|nordic #fecc02 16',
  sg: 'h #ef3340 #fff|disc 28 22 15 #fff|disc 34 22 14 #ef3340',
  th: 'h #a51931 #f4f5f8 2*#2d2a4a #f4f5f8 #a51931',
  tr: 'h #e30a17|disc 44 45 22 #fff|disc 50 45 18 #e30a17|star 74 45 11 #fff',
  tw: 'h #fe0000|path M0,0 h60 v45 h-60Z #000095|disc 30 22 12 #fff',
  ua: 'h #0057b7 #ffd700',
  us: 'h #b31942 #fff #b31942 #fff #b31942 #fff #b31942 #fff #b31942 #fff #b31942 #fff #b31942|path M0,0 h52 v48 h-52Z #0a3161|stars',
  vn: 'h #da251d|star 60 46 26 #ff0',
  za: 'h #e03c31 #fff #001489|path M0,0 L60,45 L0,90Z #ffb81c|path M0,36 H120 V54 H0Z #007749|path M0,12 L44,45 L0,78Z #000',
};

/** The flag as a drawing; nothing for a country without one. */
export function flagDrawing(country: string): string | undefined {
  const flag = FLAGS[country];
  if (!flag) return undefined;
  // The part before the first `|` is the ground; the others are painted in their written order, so
  // a later shape covers an earlier one.
  const [ground, ...shapes] = flag.split('|') as [string, ...string[]];
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 120 90" width="120" height="90">${stripes(ground)}${shapes.map(shape).join('')}</svg>`;
}

/**
 * Divides the height (`h`) or the width (`v`) by the sum of the weights. For `es` the weights 1, 2
 * and 1 make a step of 22.5, so the stripes are 22.5, 45 and 22.5 high and start at 0, 22.5 and
 * 67.5. A single colour fills the whole ground.
 */
function stripes(ground: string): string {
  const [way, ...colours] = ground.split(' ');
  const parts = colours.map((text) => (text.includes('*') ? text.split('*') : ['1', text]) as [string, string]);
  const step = (way === 'h' ? 90 : 120) / parts.reduce((sum, [weight]) => sum + Number(weight), 0);
  let at = 0;
  return parts
    .map(([weight, colour]) => {
      const size = step * Number(weight);
      const box = way === 'h' ? `y="${at}" width="120" height="${size}"` : `x="${at}" width="${size}" height="90"`;
      // Moves on only after the box is written, because `at` is where the current stripe starts.
      // The stripes must therefore be mapped in order.
      at += size;
      return `<rect ${box} fill="${colour}"/>`;
    })
    .join('');
}

/**
 * Turns one `kind value value …` text into SVG. The first word picks the branch, and the meaning
 * of the other words depends on it.
 */
function shape(text: string): string {
  const [kind, ...values] = text.split(' ');
  const colour = values.at(-1);
  // Only disc, ring and star use these numbers. For the other kinds they may be NaN, as colours
  // and path commands aren't numbers.
  const [x = 0, y = 0, r = 0] = values.map(Number);
  if (kind === 'disc') return `<circle cx="${x}" cy="${y}" r="${r}" fill="${colour}"/>`;
  if (kind === 'ring') return `<circle cx="${x}" cy="${y}" r="${r}" fill="none" stroke="${colour}" stroke-width="3"/>`;
  // Path data contains spaces itself, so all words but the last, the colour, are joined again.
  if (kind === 'path') return `<path d="${values.slice(0, -1).join(' ')}" fill="${colour}"/>`;
  if (kind === 'star') return star(x, y, r, colour!);
  // Here the colour comes first and the width last, so `colour` above holds the width. Two crosses
  // on top of each other make a border: widths 22 and 10 in `is` leave 6 of white on either side
  // of the red.
  if (kind === 'nordic')
    return `<path d="M45,0 V90 M0,45 H120" stroke="${values[0]}" stroke-width="${values[1]}" fill="none"/>`;
  if (kind === 'union') return union(1);
  if (kind === 'jack') return union(0.5);
  // Five columns and four rows, with centres from 7,7 to 45,40, which fit the 52 × 48 field that
  // `us` paints just before.
  if (kind === 'stars')
    return Array.from({ length: 20 }, (_, i) => star(7 + (i % 5) * 9.5, 7 + Math.floor(i / 5) * 11, 3.4, '#fff')).join(
      '',
    );
  // Any kind not handled above ends here, so a new kind needs its own branch before this line.
  return taeguk();
}

/**
 * Ten corners, 36 degrees apart, alternate between the full radius and 0.4 of it. Starting at
 * minus 90 degrees points the star upwards, since y grows downwards: `star 60 46 26` begins at
 * 60.0,20.0 and goes on to the inner corner 66.1,37.6.
 */
function star(x: number, y: number, r: number, colour: string): string {
  const points = Array.from({ length: 10 }, (_, i) => {
    const angle = (i * Math.PI) / 5 - Math.PI / 2;
    const far = i % 2 ? r * 0.4 : r;
    return `${(x + far * Math.cos(angle)).toFixed(1)},${(y + far * Math.sin(angle)).toFixed(1)}`;
  });
  return `<polygon points="${points.join(' ')}" fill="${colour}"/>`;
}

/**
 * The order matters: each red line lies on a wider white one and leaves a border of 6 on both
 * sides, and the upright cross covers the middle of the diagonals.
 */
function union(scale: number): string {
  const lines = [
    ['M0,0 L120,90 M120,0 L0,90', '#fff', 18],
    ['M0,0 L120,90 M120,0 L0,90', '#c8102e', 6],
    ['M60,0 V90 M0,45 H120', '#fff', 30],
    ['M60,0 V90 M0,45 H120', '#c8102e', 18],
  ];
  const drawn = lines.map(([d, colour, width]) => `<path d="${d}" stroke="${colour}" stroke-width="${width}"/>`);
  // The inner drawing has its own viewBox, so the lines keep their 120 × 90 coordinates at any
  // scale. At 0.5 it fills the top left 60 × 45, with strokes half as wide.
  return `<svg width="${120 * scale}" height="${90 * scale}" viewBox="0 0 120 90">${drawn.join('')}</svg>`;
}

/**
 * The bars are drawn around the origin, then turned, then moved to their place; SVG applies the
 * rightmost transform first.
 */
function taeguk(): string {
  const bars = [
    [22, 20, -56],
    [98, 70, -56],
    [98, 20, 56],
    [22, 70, 56],
  ].map(
    ([x, y, turn]) => `<path d="M-9,-5 h18 M-9,0 h18 M-9,5 h18" transform="translate(${x} ${y}) rotate(${turn})"/>`,
  );
  // A red shape of one large and two small half circles lies on the blue disc, and both turn by 33
  // degrees around the centre. The bars stay outside that group, or they would turn along.
  return (
    '<g transform="rotate(33 60 45)"><circle cx="60" cy="45" r="21" fill="#0047a0"/>' +
    '<path d="M39,45 a21,21 0 0 1 42,0 a10.5,10.5 0 0 0 -21,0 a10.5,10.5 0 0 1 -21,0Z" fill="#cd2e3a"/></g>' +
    `<g stroke="#000" stroke-width="3.4">${bars.join('')}</g>`
  );
}
