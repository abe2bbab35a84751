/** Prints one line: what was measured, the result, and the value that is wanted. */
export function printMeasurement(what: string, figure: string, wanted: string): void {
  console.log(`${what.padEnd(28)}${figure.padEnd(36)}${wanted}`);
}

export function median(samples: readonly number[]): number {
  return samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)] ?? Number.NaN;
}
