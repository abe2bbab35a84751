import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import type { Unsubscribe } from '../../common/signal.ts';

/**
 * Path prefix of temporary URLs. They are on the page's own origin, because few content security
 * policies forbid that one.
 */
export const TEMPORARY_URL_PATH = '/lent-files/';

/** Files and data that a page may read at a random address, until the page is gone. */
export interface TemporaryUrls {
  /** Returns the address for the path of a file, or for bytes that can be read once. */
  create(content: string | Iterable<Uint8Array>, reader: Reader): string;
  /** Sends the content of the address. Returns false if there is none. */
  respond(address: string, response: ServerResponse): boolean;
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
    respond(address, response) {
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
    // Otherwise the browser's cache would keep it after the page is gone.
    'cache-control': 'no-store',
  });
  // An error only means that the page has gone before the end.
  pipeline(content, response, () => {});
}
