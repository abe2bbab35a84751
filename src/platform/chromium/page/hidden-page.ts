import type { HiddenPageHost } from '../../platform.ts';
import { decodePlainData, encodePlainData } from '../plain-data.ts';

/** Given by the process, as this script's surroundings. */
declare const runAppScript: (host: HiddenPageHost) => void;
/** The browser's way to the process. */
declare const tellProcess: (text: string) => void;

let hear: (message: unknown) => void = () => {};
Object.assign(globalThis, { receive: (text: string) => hear(decodePlainData(text)) });
runAppScript({
  tell: (message) => tellProcess(encodePlainData(message)),
  onMessage(listener) {
    hear = listener;
  },
});
