/**
 * Japanese fonts of the usual operating systems. If none of them is installed, the page uses the Japanese font that
 * comes with the application. A frame does not get that font automatically.
 */
const INSTALLED = ['Hiragino Sans', 'Yu Gothic UI', 'Meiryo', 'Noto Sans CJK JP'];
const SHIPPED = 'Noto Sans JP Variable';

/** Adds the application's Japanese font to a document if the machine has none. Returns whether the font was added. */
export async function lendFont(inner: Document): Promise<boolean> {
  if (await isInstalled()) return false;
  // Takes the method from the prototype, because an element such as `<img name="querySelectorAll">` would hide the
  // document's own method.
  const elements = Document.prototype.querySelectorAll.call(inner, '*');
  const [root] = elements;
  if (!root) return false;
  addStyles(root, shippedFaces());
  await inner.fonts.load(`1em '${SHIPPED}'`, root.textContent);

  const looks: string[] = [];
  for (const element of elements) {
    const { fontFamily, fontSize } = getComputedStyle(element);
    // Browsers use a smaller font size if `monospace` is the only family. This size is kept, because the second family
    // would otherwise enlarge the text.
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

/**
 * Returns the font faces of the application's page, limited to Japanese letters. The previewed document keeps its own
 * fonts for all other letters.
 */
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
