import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { Server } from 'node:net';

/**
 * Makes the server listen on the loopback interface, and returns its port. 0 stands for any free
 * port.
 */
export async function listen(server: Server, port = 0): Promise<number> {
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The server has no port.');
  return address.port;
}

/** Below the range from which every operating system assigns ports by itself. */
const RESERVED_PORTS = { first: 20_000, pairs: 6000 };

/**
 * Returns a free port that no other call gets while this process runs. It listens on the next port
 * to reserve this one, which stays free for the caller.
 */
export async function freePort(): Promise<number> {
  for (let attempt = 0; attempt < RESERVED_PORTS.pairs; attempt += 1) {
    const port = RESERVED_PORTS.first + 2 * randomInt(RESERVED_PORTS.pairs);
    const probe = createServer();
    const reservation = createServer();
    try {
      await listen(reservation, port + 1);
      reservation.unref();
      await listen(probe, port);
      return port;
    } catch {
      reservation.close();
    } finally {
      probe.close();
    }
  }
  throw new Error('Every port is taken.');
}

/** Starts a web server, by default on any free port. */
export async function openServer(listener: RequestListener, port?: number) {
  const server = createServer(listener);
  const origin = `http://127.0.0.1:${await listen(server, port)}`;
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return { server, origin, close };
}

/** Starts a web server that is closed after the test. */
export async function serveForTest(
  test: { after(end: () => void): void },
  ...options: Parameters<typeof openServer>
) {
  const opened = await openServer(...options);
  test.after(opened.close);
  return opened;
}
