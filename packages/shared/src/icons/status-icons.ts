// The icons use `currentColor`, so that they have the colour of the surrounding text.

const picture = (style: string, shapes: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" ${style}>${shapes}</svg>\n`;

const outlined = (shapes: string) =>
  picture('fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"', shapes);

/** Draws a filled disc with white lines on it. */
const disc = (lines: string) =>
  picture(
    'fill="currentColor" stroke="none"',
    `<circle cx="12" cy="12" r="10"/><path d="${lines}" fill="none" stroke="white" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>`,
  );

const ring = '<circle cx="12" cy="12" r="9"/>';

/** The built-in icon files of every workspace, by status id. */
export const DEFAULT_ICON_SVGS: ReadonlyMap<string, string> = new Map([
  ['backlog', outlined('<circle cx="12" cy="12" r="9" stroke-dasharray="6 5"/>')],
  ['todo', outlined(ring)],
  ['in-progress', outlined(`${ring}<path d="M12 3a9 9 0 0 0 0 18z" fill="currentColor" stroke="none"/>`)],
  ['needs-review', outlined(`${ring}<circle cx="12" cy="12" r="3" fill="currentColor" stroke="none"/>`)],
  ['done', disc('M8 12l3 3 5-5')],
  ['cancelled', disc('M9 9l6 6M15 9l-6 6')],
]);

export function getDefaultIconSvg(statusId: string): string | undefined {
  return DEFAULT_ICON_SVGS.get(statusId);
}
