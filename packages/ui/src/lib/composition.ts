type KeyEvent = Partial<Pick<KeyboardEvent, 'isComposing' | 'keyCode'>>;

/** The key code that a browser reports when the input method has taken the key. */
const INPUT_METHOD_KEY = 229;

/** Whether a key belongs to the input method: the Enter that confirms a word, the arrows that choose one. */
export function isComposing(event: KeyEvent | { nativeEvent: KeyEvent }): boolean {
  const key = 'nativeEvent' in event ? event.nativeEvent : event;
  return key.isComposing === true || key.keyCode === INPUT_METHOD_KEY;
}
