type KeyEvent = Partial<Pick<KeyboardEvent, 'isComposing' | 'keyCode'>>;

/** The key code that a browser reports for a key that the input method handles. */
const INPUT_METHOD_KEY = 229;

/** Whether the input method handles the key, such as the Enter that confirms a word or an arrow that chooses one. */
export function isComposing(event: KeyEvent | { nativeEvent: KeyEvent }): boolean {
  const key = 'nativeEvent' in event ? event.nativeEvent : event;
  return key.isComposing === true || key.keyCode === INPUT_METHOD_KEY;
}
