import * as z from 'zod';
import { textOf } from '../../gate/tool-call.ts';

const blockSchema = z.union([
  z.object({ type: z.literal('text'), text: z.string() }).transform(({ text }) => text),
  z.object({ resource: z.object({ text: z.string() }) }).transform(({ resource }) => resource.text),
  z.object({ type: z.literal('resource_link'), uri: z.string() }).transform(({ uri }) => uri),
  z.object({ type: z.string() }).transform(({ type }) => `[${type}]`),
  z.unknown().transform(textOf),
]);

/** Returns the text of a tool's result. A picture becomes "[image]", because its data would be stored as text. */
export function textOfBlocks(blocks: readonly unknown[]): string {
  return blocks.map((block) => blockSchema.parse(block)).join('\n');
}
