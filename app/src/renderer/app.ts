// The player page. Every module named here registers what it owns with the frame; then the page starts.
import { start } from './frame/boot.ts';
import './account/menu.ts';
import './frame/taste-menu.ts';
import './play/playback.ts';
import './play/bar.ts';
import './play/likes.ts';
import './play/lyrics.ts';
import './play/outbox.ts';
import './play/prompts.ts';
import './play/visualiser.ts';
import './side/panel.ts';
import './views/home.ts';
import './views/lists.ts';
import './views/artist.ts';
import './views/browse.ts';
import './views/search.ts';

start();
