/** Writes one line to the log. The line starts with its component's name in square brackets. */
export type Log = (line: string) => void;
