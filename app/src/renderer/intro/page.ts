// The recommendation on this page: the indexes of the catalog in use, and what the page knows of its listener.
import type { Site, Track } from '../../../common/snapshot.ts';
import { genreMains, mainOf } from '../frame/catalog.ts';
import { CC, LANG, S, type TrackId } from '../frame/state.ts';
import type { Heard } from '../play/state.ts';
import { Index, type IndexInput, setRk } from './index.ts';
import {
  type Likeness,
  likeness,
  profile,
  scoreList,
  simScore,
  siteVec,
  styleScore,
  Taste,
  type Vector,
} from './taste.ts';
import { tasteEx } from './taste-menu.ts';

/** What depends on the catalog alone, made once for every snapshot. */
const INTRO = {
  snap: null as typeof S.snap,
  X: undefined as unknown as IndexInput,
  I: undefined as unknown as Index,
  /** Songs that no album lists. */
  singles: [] as Track[],
  /** Channels that have songs. */
  sites: [] as Site[],
  vectors: new Map<number, Vector>(),
};

export function introIx(): typeof INTRO {
  if (INTRO.snap === S.snap) return INTRO;
  INTRO.snap = S.snap;
  const mains = genreMains();
  const parents = new Map<string, string | undefined>();
  const parentOf = (genre: string) => {
    if (!parents.has(genre)) parents.set(genre, mainOf(genre));
    return parents.get(genre);
  };
  INTRO.X = { tracks: S.tr, bySite: S.bySite, genreMains: mains, mainOf: parentOf, lang: LANG, country: CC };
  setRk(S.snap?.app?.rk);
  INTRO.I = new Index(INTRO.X);
  const tracks = S.snap?.tracks ?? [];
  INTRO.singles = tracks.filter((track) => !S.albOf.has(track.id));
  INTRO.sites = (S.snap?.sites ?? []).filter((site) => S.bySite.has(site.id));
  INTRO.vectors.clear();
  return INTRO;
}

/** What a channel's songs are made of. */
export function vectorOf(site: number): Vector {
  const { vectors } = introIx();
  let vector = vectors.get(site);
  if (!vector) {
    vector = siteVec(S.bySite.get(site) ?? []);
    vectors.set(site, vector);
  }
  return vector;
}

/** The listener's taste and scores, from everything but the songs that are not to be used for it. */
export function listener() {
  const { I, X } = introIx();
  const out = new Set<TrackId>(tasteEx());
  const hist: Heard[] = S.hist.filter((heard) => !out.has(heard.id));
  const likes = [...S.likes].filter((id) => !out.has(id));
  const now = Date.now();
  const P = profile(X.tracks, hist, likes);
  const likenesses = new Map<number, Likeness>();
  const like = ({ id }: Site) => {
    let known = likenesses.get(id);
    if (!known) likenesses.set(id, (known = likeness(P, vectorOf(id))));
    return known;
  };
  return {
    taste: new Taste(I, X, hist, likes, now),
    scoreList: (ids: readonly TrackId[]) => scoreList(X.tracks, ids, P, now),
    simScore: (site: Site) => (P.n ? simScore(like(site)) : undefined),
    styleScore: (site: Site) => (P.n ? styleScore(like(site)) : undefined),
  };
}
