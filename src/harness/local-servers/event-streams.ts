import type { ServerResponse } from 'node:http';

/** Open event streams, through which the harness learns of changes. */
export interface EventStreams {
  readonly count: number;
  /** Calls `closed` when the client has disconnected, but not when this side ends the stream. */
  open(response: ServerResponse, closed: () => void): void;
  /** Sends a heartbeat on all streams. */
  beat(): void;
  send(message: unknown): void;
  end(): void;
}

export function createEventStreams(): EventStreams {
  const streams = new Set<ServerResponse>();
  /** Id of the last heartbeat. All streams share it. */
  let lastBeat = 0;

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
      lastBeat += 1;
      write(response, `id: ${lastBeat}`);
    },
    beat() {
      lastBeat += 1;
      for (const stream of streams) write(stream, `id: ${lastBeat}`);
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
