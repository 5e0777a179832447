// The listener's own music: what they like, what they have heard, and their playlists, which travel with them.
import './panel.ts';
import './liked.ts';
import './mypl.ts';
import './add.ts';
import './accountpage.ts';
