// The songs on their way, as the artist sees them. The batch moves them on, and `progress.ts` draws them.

export type Step = 'wait' | 'prepare' | 'upload' | 'audio' | 'side' | 'fail';

export interface Upload {
  key: string;
  /** The song's title. */
  name: string;
  step: Step;
  /** How far the step is, from 0 to 100. */
  pct: number;
  /** Why it failed. */
  error?: string;
  /** Nothing is wrong with the song itself, so it can be tried again. */
  canGoOn?: boolean;
}

export interface Batch {
  /** Songs in it. */
  n: number;
  /** Songs that are through, failed ones included. */
  done: number;
  /** All are through, and the site publishes them. */
  fin: boolean;
}

export const uploads: { list: Upload[]; batch: Batch | null } = { list: [], batch: null };

/** The part of a song's work that is done. Converting is worth 30 % of it, sending the audio 65 %. */
function fraction({ step, pct }: Upload): number {
  if (step === 'prepare') return (0.3 * pct) / 100;
  if (step === 'upload') return 0.3;
  if (step === 'audio') return 0.3 + (0.65 * pct) / 100;
  return step === 'side' ? 0.97 : 0;
}

export function rowPct(upload: Upload): number {
  return upload.step === 'fail' ? 100 : Math.round(fraction(upload) * 100);
}

/** Never 100: a batch that is through is gone. */
export function totalPct({ n, done, fin }: Batch): number {
  if (fin) return 99;
  const current = uploads.list.find(({ step }) => step !== 'wait' && step !== 'fail');
  return Math.min(99, Math.floor(((done + (current ? fraction(current) : 0)) / n) * 100));
}
