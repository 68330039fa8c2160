const logoLines = [
  '███████  ██████  ██      ██    ██  █████  ███    ██',
  '   ██   ██    ██ ██      ██    ██ ██   ██ ████   ██',
  '   ██   ██    ██ ██      ██    ██ ███████ ██ ██  ██',
  '   ██   ██    ██ ██       ██  ██  ██   ██ ██  ██ ██',
  '   ██    ██████  ███████   ████   ██   ██ ██   ████',
];

export const TOLVAN_LOGO = logoLines;
export const ZORVA_LOGO = TOLVAN_LOGO;

/** The logo as text for a `<pre>` element. */
export const TOLVAN_LOGO_HTML = logoLines.map((line) => line.trimEnd()).join('\n');
export const ZORVA_LOGO_HTML = TOLVAN_LOGO_HTML;
