// The pages import this module too, so it must not use Node functions.

/** The extensions of icon files, in the order in which they are searched. */
export const ICON_EXTENSIONS = ['.svg', '.png', '.jpg', '.jpeg', '.ico', '.webp', '.gif'];

const EMOJI_REGEX =
  /^(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)(?:\u200D(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F))*$/u;

/** Whether the text is a single emoji. Some emojis, such as a family, consist of several joined ones. */
export function isEmoji(text: string): boolean {
  return text.length <= 20 && EMOJI_REGEX.test(text);
}

export function isIconUrl(text: string): boolean {
  return /^https?:\/\//.test(text);
}
