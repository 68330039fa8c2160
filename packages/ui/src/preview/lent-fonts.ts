/** On a machine without one, the page has the Japanese font that comes with the application. A frame does not see it. */
const INSTALLED = ['Hiragino Sans', 'Yu Gothic UI', 'Meiryo', 'Noto Sans CJK JP'];
const SHIPPED = 'Noto Sans JP Variable';

/** Gives a document the Japanese letters that the machine lacks. Says whether it did. */
export async function lendFont(inner: Document): Promise<boolean> {
  if (await isInstalled()) return false;
  // A document's named elements can hide its own methods.
  const elements = Document.prototype.querySelectorAll.call(inner, '*');
  const [root] = elements;
  if (!root) return false;
  addStyles(root, shippedFaces());
  await inner.fonts.load(`1em '${SHIPPED}'`, root.textContent);

  const looks: string[] = [];
  for (const element of elements) {
    const { fontFamily, fontSize } = getComputedStyle(element);
    // This family makes a text smaller, but only where it stands alone.
    const size = fontFamily === 'monospace' ? `font-size: ${fontSize} !important` : '';
    const look = `font-family: '${SHIPPED}', ${fontFamily} !important; ${size}`;
    if (!looks.includes(look)) looks.push(look);
    Element.prototype.setAttribute.call(element, 'data-look', String(looks.indexOf(look)));
  }
  addStyles(
    root,
    looks.map((look, index) => `[data-look='${index}'] { ${look} }`),
  );
  return true;
}

function isInstalled(): Promise<boolean> {
  const sources = INSTALLED.map((name) => `local('${name}')`).join();
  return new FontFace('Installed', sources).load().then(
    () => true,
    () => false,
  );
}

function addStyles(root: Element, rules: string[]): void {
  const style = document.createElement('style');
  style.textContent = rules.join('\n');
  root.append(style);
}

/** As in the page's own style sheets, but without the letters that the document's fonts have. */
function shippedFaces(): string[] {
  return [...document.styleSheets].flatMap((sheet) =>
    [...sheet.cssRules].flatMap((rule) => {
      if (!(rule instanceof CSSFontFaceRule) || !rule.style.getPropertyValue('font-family').includes(SHIPPED))
        return [];
      const ranges = rule.style.getPropertyValue('unicode-range').split(', ');
      const japanese = ranges.filter((range) => /^U\+[\dA-F]{4}/i.test(range));
      const address = /url\("(.*?)"\)/.exec(rule.cssText)?.[1];
      if (!address || japanese.length === 0) return [];
      const source = new URL(address, sheet.href ?? document.baseURI).href;
      return `@font-face { font-family: '${SHIPPED}'; font-weight: 100 900; src: url('${source}'); unicode-range: ${japanese.join()} }`;
    }),
  );
}
