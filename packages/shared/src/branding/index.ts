export const PRODUCT_NAME = 'Tolvan Rudozivori';
export const APP_ID = 'com.tolvan.rudozivori';

const logoLines = [
  '███████  ██████  ██      ██    ██  █████  ███    ██',
  '   ██   ██    ██ ██      ██    ██ ██   ██ ████   ██',
  '   ██   ██    ██ ██      ██    ██ ███████ ██ ██  ██',
  '   ██   ██    ██ ██       ██  ██  ██   ██ ██  ██ ██',
  '   ██    ██████  ███████   ████   ██   ██ ██   ████',
];

export const TOLVAN_LOGO = logoLines;
export const ZORVA_LOGO = TOLVAN_LOGO;

/** For a preformatted block. */
export const TOLVAN_LOGO_HTML = logoLines.map((line) => line.trimEnd()).join('\n');
export const ZORVA_LOGO_HTML = TOLVAN_LOGO_HTML;

/** The base address of the service that shows shared sessions. Sharing is off without one. */
export const VIEWER_URL = process.env.TOLVAN_VIEWER_URL ?? '';
