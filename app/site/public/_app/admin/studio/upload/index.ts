// Uploading songs. The songs tab places two things, and the rest works by itself:
//
//   dropZone()      where files are dropped or chosen: the first thing on the tab. Until the site has a song, the tip on
//                   naming files stands open below.
//   drawUploads()   the batch on its way and what failed: the first thing in the list of songs. It repaints itself.
//   isFirst()       neither songs nor uploads are there. Then the tab has nothing else to show.
//
// Files that are dropped anywhere else on the songs tab are taken, too, unless an element with `data-drop` wants them.
import './upload.css';

export { drawUploads, isFirst } from './progress.ts';
export { dropZone } from './zone.ts';
