// What the page asks and hears about its window and the tray icon.
import { event, request } from '../bridge/kinds.ts';

export const WINDOW = {
  toTray: request<() => boolean>(),
  onWinHidden: event(),
  onTray: event<'toggle' | 'next'>(),
};
