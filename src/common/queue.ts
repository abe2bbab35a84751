/** Runs tasks one after another. A task that fails does not stop the next one. */
export type Queue = <Result>(work: () => Promise<Result>) => Promise<Result>;

export function createQueue(): Queue {
  let latest: Promise<void> = Promise.resolve();
  return (work) => {
    const result = latest.then(work);
    // Drops the result, which may be large and would otherwise stay in memory until the next task.
    latest = result.then(
      () => {},
      () => {},
    );
    return result;
  };
}
