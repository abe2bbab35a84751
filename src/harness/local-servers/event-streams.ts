import type { ServerResponse } from 'node:http';

/** Answers that stay open, over which the harness hears what has changed. */
export interface EventStreams {
  readonly count: number;
  /** `closed` is called once the caller has gone, and not when this side ends it. */
  open(response: ServerResponse, closed: () => void): void;
  /** Sends a sign of life on every stream. */
  beat(): void;
  send(message: unknown): void;
  end(): void;
}

export function createEventStreams(): EventStreams {
  const streams = new Set<ServerResponse>();
  /** The id of the last sign of life. All streams share it. */
  let beats = 0;

  function write(stream: ServerResponse, event: string): void {
    if (!stream.destroyed) stream.write(`${event}\n\n`);
  }

  return Object.freeze<EventStreams>({
    get count() {
      return streams.size;
    },
    open(response, closed) {
      response.writeHead(200, {
        'content-type': 'text/event-stream; charset=utf-8',
        'cache-control': 'no-store',
        connection: 'keep-alive',
      });
      streams.add(response);
      response.on('close', () => streams.delete(response) && closed());
      beats += 1;
      write(response, `id: ${beats}`);
    },
    beat() {
      beats += 1;
      for (const stream of streams) write(stream, `id: ${beats}`);
    },
    send(message) {
      for (const stream of streams) write(stream, `data: ${JSON.stringify(message)}`);
    },
    end() {
      const open = [...streams];
      streams.clear();
      for (const stream of open) stream.end();
    },
  });
}
