// Where the Tavrin service lives, the only place that names it (the programs' settings can put another address there), and
// which terms it has.

export const SERVICE_ORIGIN = 'https://tavrin.com';

/** The version of the service's terms that an artist has to know of. */
export const TERMS = '2026-11-27';
