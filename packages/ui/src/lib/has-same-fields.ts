/** Whether two objects have the same value in each field. A field that is missing counts as undefined. */
export function hasSameFields(one: object, other: object): boolean {
  return Object.keys({ ...one, ...other }).every((key) => Reflect.get(one, key) === Reflect.get(other, key));
}
