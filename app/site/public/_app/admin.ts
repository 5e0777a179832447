// The artist's admin screen. Each section registers itself when it is imported; `admin/registry.ts` says how.
import './admin/frame.css';
import './admin/login.ts';
import './admin/setup.ts';
import './admin/exports.ts';
import './admin/site/index.ts';
import './admin/look/index.ts';
import './admin/guestbook/index.ts';
import './admin/studio/songs/index.ts';
import './admin/studio/albums/index.ts';
import { open } from './admin/boot.ts';
import { listen } from './admin/dispatch.ts';
import { nameFieldsInErrors } from './admin/fixed.ts';
import { startHelp } from './admin/help/index.ts';

nameFieldsInErrors();
listen();
startHelp();
void open();
