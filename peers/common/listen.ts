import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { Server } from 'node:net';

/** Has the server listen on this machine alone, on any free port unless one is named. */
export async function listen(server: Server, port = 0): Promise<number> {
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The server has no port.');
  return address.port;
}

/** The system gives none of these away by itself: its own range lies above, on every system. */
const KEPT_PORTS = { first: 20_000, pairs: 6000 };

/**
 * One that nobody else gets while this process runs. Who takes one holds the next one too, as a sign
 * for the others: the port itself stays free for whoever it is meant for.
 */
export async function freePort(): Promise<number> {
  for (let attempt = 0; attempt < KEPT_PORTS.pairs; attempt += 1) {
    const port = KEPT_PORTS.first + 2 * randomInt(KEPT_PORTS.pairs);
    const probe = createServer();
    const sign = createServer();
    try {
      await listen(sign, port + 1);
      sign.unref();
      await listen(probe, port);
      return port;
    } catch {
      sign.close();
    } finally {
      probe.close();
    }
  }
  throw new Error('Every port is taken.');
}

/** A web server, on any free port unless one is named. */
export async function openServer(listener: RequestListener, port?: number) {
  const server = createServer(listener);
  const origin = `http://127.0.0.1:${await listen(server, port)}`;
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return { server, origin, close };
}

/** One that ends with the test. */
export async function serveForTest(
  test: { after(end: () => void): void },
  ...options: Parameters<typeof openServer>
) {
  const opened = await openServer(...options);
  test.after(opened.close);
  return opened;
}
