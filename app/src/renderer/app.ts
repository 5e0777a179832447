// The player page. Every module named here registers what it owns with the frame; then the page starts.
import { start } from './frame/boot.ts';
import './account/menu.ts';
import './intro/taste-menu.ts';
import './play/playback.ts';
import './play/bar.ts';
import './play/likes.ts';
import './play/lyrics.ts';
import './play/outbox.ts';
import './play/prompts.ts';
import './play/visualiser.ts';
import './library/index.ts';
import './channel/list.ts';
import './channel/view.ts';
import './charts/view.ts';
import './guestbook/index.ts';
import './settings/index.ts';
import './update/index.ts';
import './side/panel.ts';
import './sitemake/index.ts';
import './siteupdate/index.ts';
import './views/home.ts';
import './views/opening.ts';
import './views/lists.ts';
import './views/artist.ts';
import './views/browse.ts';
import './views/search.ts';

start();
