// Where Debian keeps the program behind its `chromium`, which is a script that looks for flags first.
export const CHROMIUM = '/usr/lib/chromium/chromium';
/** The same without the parts that draw its own window. */
export const WINDOWLESS = '/usr/lib/chromium/chromium-headless-shell';
