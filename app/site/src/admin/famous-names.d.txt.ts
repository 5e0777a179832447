import type { NameTable } from './nametable.ts';

/** The list as the build packs it. */
declare const packed: NameTable;
export default packed;
