import { ja } from './ja.ts';

export { ja };
export type LocaleSchema = typeof ja;

/** `t((texts) => texts.sessionInfo.name)`: a key that does not exist does not compile. */
export function t<Part>(select: (texts: LocaleSchema) => Part): Part {
  return select(ja);
}
