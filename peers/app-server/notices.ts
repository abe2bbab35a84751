import { setTimeout as wait } from 'node:timers/promises';
import type { ResponseChunks } from '../common/stand-in.ts';

type Piece = string | Uint8Array;

const HEARTBEAT_MS = 10_000;

/** Creates the event stream that tells clients that something has changed, but not what. */
export function createNotices() {
  /** The events that each client has yet to receive. */
  const listeners = new Set<Piece[]>();
  let next = Promise.withResolvers<void>();

  /** Sends the text or bytes unchanged, which may be no valid event. */
  function sendRaw(piece: Piece): void {
    for (const waiting of listeners) waiting.push(piece);
    next.resolve();
    next = Promise.withResolvers();
  }

  return {
    get listeners() {
      return listeners.size;
    },
    sendRaw,
    send: (scene: string, scope: object = {}) =>
      sendRaw(`event: read.invalidated\ndata: ${JSON.stringify({ scene, scope })}\n\n`),
    async *listen(): ResponseChunks {
      const waiting: Piece[] = [': welcome\n\n'];
      listeners.add(waiting);
      try {
        while (true) {
          yield waiting.shift() ?? ': here\n\n';
          const silence = wait(HEARTBEAT_MS, undefined, { ref: false });
          if (waiting.length === 0) await Promise.race([next.promise, silence]);
        }
      } finally {
        listeners.delete(waiting);
      }
    },
  };
}
