const LAUNCH_LINE = /\bravk web:\s*(\S+)/;

/** Returns the launch token from the line in which the harness prints its address. */
export function extractLaunchToken(line: string): string | undefined {
  const address = LAUNCH_LINE.exec(line)?.[1];
  if (address === undefined || !URL.canParse(address)) return undefined;
  return new URL(address).searchParams.get('token') || undefined;
}
