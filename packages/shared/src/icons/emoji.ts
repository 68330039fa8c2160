// Nothing here needs Node, so that pages tell an icon by the same rules.

/** Of icon files, in the order in which they are looked for. */
export const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'];

const EMOJI_REGEX =
  /^(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)(?:\u200D(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F))*$/u;

/** One emoji, which may be joined of several. */
export function isEmoji(text: string): boolean {
  return text.length <= 20 && EMOJI_REGEX.test(text);
}

export function isIconUrl(text: string): boolean {
  return /^https?:\/\//.test(text);
}
