import { buffer } from 'node:stream/consumers';
import { reasonOf } from '@zorva-agent/core/utils';
import { parseOffice } from 'officeparser';

// A program that reads an Office document from its standard input and prints the text as Markdown.

try {
  const document = await parseOffice(await buffer(process.stdin));
  // Checks whether the document contains any text. The Markdown cannot show this, because it always begins with the
  // document's properties.
  if (!(await document.to('text')).value.trim()) throw new Error('Conversion returned empty result');
  process.stdout.write((await document.to('md')).value);
} catch (error) {
  process.stderr.write(reasonOf(error));
  process.exitCode = 1;
}
