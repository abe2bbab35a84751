/** Returns a function that creates one value per key and caches it. */
export function onePerKey<Value>(create: () => Value): (key: string) => Value {
  const made = new Map<string, Value>();
  return (key) => {
    const value = made.get(key) ?? create();
    made.set(key, value);
    return value;
  };
}
