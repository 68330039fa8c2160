/*
 * Builds a Word file in memory as a zip archive with two parts, the list of content types and the
 * document body.
 */
import { strToU8, zipSync } from 'fflate';

/** Returns the smallest possible .docx file with this text. */
export function wordDocument(text: string): Uint8Array {
  const schemas = 'http://schemas.openxmlformats.org';
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml';
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types"><Override PartName="/word/document.xml" ContentType="${type}"/></Types>`,
    'word/document.xml': `<w:document xmlns:w="${schemas}/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:body></w:document>`,
  };
  // zipSync takes bytes, keyed by their path in the archive, so each XML string is encoded first.
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
}
