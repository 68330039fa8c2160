/** Whether the fields of two objects are the same values. A field that is missing counts as undefined. */
export function hasSameFields(one: object, other: object): boolean {
  return Object.keys({ ...one, ...other }).every((key) => Reflect.get(one, key) === Reflect.get(other, key));
}
