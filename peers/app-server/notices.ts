import { setTimeout as wait } from 'node:timers/promises';
import type { ResponseChunks } from '../common/stand-in.ts';

type Piece = string | Uint8Array;

const SIGN_OF_LIFE_MS = 10_000;

/** Tells everybody who listens that something has changed, but not what. */
export function createNotices() {
  /** What each of those who listen has to be told yet. */
  const listeners = new Set<Piece[]>();
  let next = Promise.withResolvers<void>();

  /** As it is. */
  function say(piece: Piece): void {
    for (const waiting of listeners) waiting.push(piece);
    next.resolve();
    next = Promise.withResolvers();
  }

  return {
    get listeners() {
      return listeners.size;
    },
    say,
    send: (scene: string, scope: object = {}) =>
      say(`event: read.invalidated\ndata: ${JSON.stringify({ scene, scope })}\n\n`),
    async *listen(): ResponseChunks {
      const waiting: Piece[] = [': welcome\n\n'];
      listeners.add(waiting);
      try {
        while (true) {
          yield waiting.shift() ?? ': here\n\n';
          const silence = wait(SIGN_OF_LIFE_MS, undefined, { ref: false });
          if (waiting.length === 0) await Promise.race([next.promise, silence]);
        }
      } finally {
        listeners.delete(waiting);
      }
    },
  };
}
