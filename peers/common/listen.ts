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

/** One that nothing listens on at the moment. */
export async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  server.close();
  return port;
}

/** A web server that ends with the test. */
export async function serve(
  test: { after(end: () => void): void },
  listener: RequestListener,
  port?: number,
) {
  const server = createServer(listener);
  const origin = `http://127.0.0.1:${await listen(server, port)}`;
  test.after(() => {
    server.close();
    server.closeAllConnections();
  });
  return { server, origin };
}
