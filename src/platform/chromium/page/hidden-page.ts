import type { HiddenPageHost } from '../../platform.ts';
import { decodePlainData, encodePlainData } from '../plain-data.ts';

/** Provided by the code around this script. */
declare const runAppScript: (host: HiddenPageHost) => void;
/** Sends a message to the process. The browser adds this function to the page. */
declare const tellProcess: (text: string) => void;

let onMessage: (message: unknown) => void = () => {};
Object.assign(globalThis, { receive: (text: string) => onMessage(decodePlainData(text)) });
runAppScript({
  tell: (message) => tellProcess(encodePlainData(message)),
  onMessage(listener) {
    onMessage = listener;
  },
});
