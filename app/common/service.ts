// Where the Tavrin service lives. The only place that names it; the programs' settings can put another address there.

export const SERVICE_ORIGIN = 'https://tavrin.com';
