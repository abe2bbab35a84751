import type { ShellEvent } from '../shell-channel.ts';

/** The browser's way from the shell page to the process. */
declare const tellProcess: (text: string) => void;

export function tell(event: ShellEvent): void {
  tellProcess(JSON.stringify(event));
}
