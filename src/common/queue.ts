/** Begins a piece of work when all that came before it is done, however that ended. */
export type Queue = <Result>(work: () => Promise<Result>) => Promise<Result>;

export function createQueue(): Queue {
  let latest: Promise<void> = Promise.resolve();
  return (work) => {
    const result = latest.then(work);
    // What it comes to may be large, and is not kept until the next piece of work.
    latest = result.then(
      () => {},
      () => {},
    );
    return result;
  };
}
