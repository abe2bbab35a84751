import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import type { Unsubscribe } from '../../common/signal.ts';

/** Under which a page fetches what it was lent. It is at its own origin, which few policies forbid. */
export const TEMPORARY_URL_PATH = '/lent-files/';

/** What pages may read, each under an address that nobody can guess, and nothing once the reader has gone. */
export interface TemporaryUrls {
  /** The path of a file, or bytes that can be read once. */
  create(content: string | Iterable<Uint8Array>, reader: Reader): string;
  /** False when nothing is lent there. */
  answer(address: string, response: ServerResponse): boolean;
}

interface Reader {
  onGone(listener: () => void): Unsubscribe;
}

export function createTemporaryUrls(): TemporaryUrls {
  const responders = new Map<string, (response: ServerResponse) => void>();
  return {
    create(content, reader) {
      const address = TEMPORARY_URL_PATH + randomUUID();
      const end = () => void responders.delete(address);
      const stopWatching = reader.onGone(end);
      responders.set(address, (response) => {
        if (typeof content === 'string') return sendFile(content, response);
        end();
        stopWatching();
        send(Readable.from(content), response);
      });
      return address;
    },
    answer(address, response) {
      const respond = responders.get(address);
      respond?.(response);
      return respond !== undefined;
    },
  };
}

function sendFile(path: string, response: ServerResponse): void {
  const file = createReadStream(path);
  file.once('open', () => send(file, response));
  file.once('error', () => {
    if (response.headersSent) response.destroy();
    else response.writeHead(404).end();
  });
}

function send(content: Readable, response: ServerResponse): void {
  response.writeHead(200, {
    'content-type': 'application/octet-stream',
    // The browser's cache would keep it for longer.
    'cache-control': 'no-store',
  });
  // A page that goes away in the middle is no failure.
  pipeline(content, response, () => {});
}
