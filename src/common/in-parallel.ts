/** Small files cost system calls rather than disk time, so many can be processed at once. */
const FILES_AT_ONCE = 16;

/**
 * Runs `act` for all items, several at a time. After a failure, it starts no more, waits for those
 * that are running, and rejects.
 */
export async function inParallel<Item>(
  items: readonly Item[],
  act: (item: Item) => Promise<void>,
): Promise<void> {
  const rest = items.values();
  const failures: unknown[] = [];
  const worker = async () => {
    for (const item of rest) {
      if (failures.length > 0) return;
      await act(item).catch((error) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, worker));
  if (failures.length > 0) throw failures[0];
}
