import { ja } from './ja.ts';

export { ja };
export type LocaleSchema = typeof ja;

/** Returns a text of the table, as in `t((texts) => texts.sessionInfo.name)`. */
export function t<Part>(select: (texts: LocaleSchema) => Part): Part {
  return select(ja);
}
