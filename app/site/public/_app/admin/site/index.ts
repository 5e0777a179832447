// The sections with which the artist runs the site.
import { tab } from '../registry.ts';
import './site.css';
import './pictures.ts';
import './info.ts';
import './socials.ts';
import './switches.ts';
import './search.ts';
import './fieldlist.ts';
import './artists.ts';
import './account.ts';
import './usagekey.ts';
import './menus.ts';
import './domain.ts';
import './usage.ts';

tab({ id: 'site', group: 'site', at: 10, label: 'studio.sec.basic', help: 'help.tab.site' });
