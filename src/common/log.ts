/** Takes one line for the log. The line begins with its component's tag in square brackets. */
export type Log = (line: string) => void;
