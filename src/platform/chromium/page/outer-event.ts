import type { OuterEvent } from '../outer-channel.ts';

/** Sends a message to the process. The browser adds this function to the outer page. */
declare const tellProcess: (text: string) => void;

export function sendOuterEvent(event: OuterEvent): void {
  tellProcess(JSON.stringify(event));
}
