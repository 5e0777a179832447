// What the right panel shows: its part of the shared state. Owner: panel.ts
export const SIDE = {
  rightMode: 'artist' as 'artist' | 'lyrics' | 'queue',
};
