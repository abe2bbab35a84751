/** Makes one for every key that is asked for, and answers the same from then on. */
export function onePerKey<Value>(create: () => Value): (key: string) => Value {
  const made = new Map<string, Value>();
  return (key) => {
    const value = made.get(key) ?? create();
    made.set(key, value);
    return value;
  };
}
