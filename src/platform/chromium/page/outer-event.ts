import type { OuterEvent } from '../outer-channel.ts';

/** The browser's way from the outer page to the process. */
declare const tellProcess: (text: string) => void;

export function sendOuterEvent(event: OuterEvent): void {
  tellProcess(JSON.stringify(event));
}
