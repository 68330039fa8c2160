import DOMPurify from 'dompurify';

export function getForegroundColor(): string {
  return getComputedStyle(document.documentElement).getPropertyValue('--foreground').trim() || '#e3e2e5';
}

/** Writes the text colour into the SVG, because an SVG in an image does not inherit the colours of the page. */
export function themeSvgContent(svg: string, color: string): string {
  return svg
    .replace(/currentColor/gi, () => color)
    .replace(/<svg\b([^<>]*?)(\/?)>/i, (tag, attributes: string, slash: string) =>
      /\bfill\s*=/i.test(attributes) ? tag : `<svg${attributes} fill="${color}"${slash}>`,
    );
}

export function svgToDataUrl(svg: string): string {
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte));
  return `data:image/svg+xml;base64,${btoa(bytes.join(''))}`;
}

/**
 * Finds addresses that the browser would load by itself if the SVG were part of the page. Such an SVG is shown as an
 * image instead, where the browser does not load them.
 */
const OUTSIDE_ADDRESS = /\\|<feImage|\b(?:image-set|src|url)\((?!#|&quot;#|'#)/i;

/** Returns markup that is safe in the page: without scripts, external content, links and stylesheets. */
export function sanitizeSvgForInline(svg: string): string | undefined {
  const drawing = DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['style', 'a', 'image'],
    FORBID_ATTR: ['class'],
    RETURN_DOM_FRAGMENT: true,
  })?.querySelector('svg');
  if (!drawing) return undefined;

  const [width, height] = ['width', 'height'].map((name) => Number.parseFloat(drawing.getAttribute(name) ?? ''));
  if (!drawing.hasAttribute('viewBox') && width && height) drawing.setAttribute('viewBox', `0 0 ${width} ${height}`);
  drawing.removeAttribute('width');
  drawing.removeAttribute('height');
  const markup = drawing.outerHTML;
  return OUTSIDE_ADDRESS.test(markup) ? undefined : markup;
}
