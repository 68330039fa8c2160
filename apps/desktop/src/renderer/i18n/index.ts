import { ja } from './ja.ts';

export { ja };
export type LocaleSchema = typeof ja;

/** Returns a text of the user interface, such as `t((texts) => texts.sessionInfo.name)`. */
export function t<Part>(select: (texts: LocaleSchema) => Part): Part {
  return select(ja);
}
