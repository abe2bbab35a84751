import { createServer } from 'node:net';

/** Port of one of the app's own loopback servers, and the token that it requires. */
export interface LoopbackConnection {
  readonly port: number;
  readonly token: string;
}

export interface ReservedPort {
  readonly port: number;
  readonly usedPreferredPort: boolean;
}

export function isPort(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) > 0 && Number(value) < 65536;
}

/** Checks for an address of this computer. Dual-stack sockets add "::ffff:" to IPv4 addresses. */
export function isLoopbackAddress(address: string | undefined): boolean {
  const plain = address?.startsWith('::ffff:') ? address.slice('::ffff:'.length) : address;
  return plain === '127.0.0.1' || plain === '::1';
}

/**
 * Returns the preferred port if it is free, or else another free port. The port is not kept open,
 * so another process can still take it.
 */
export async function reserveLoopbackPort(preferredPort: number): Promise<ReservedPort> {
  try {
    return { port: await reservePort(preferredPort), usedPreferredPort: true };
  } catch {
    return { port: await reservePort(0), usedPreferredPort: false };
  }
}

/** Checks that a port on 127.0.0.1 is free, by opening it for a moment. 0 means any free port. */
export function reservePort(port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer();
    probe.unref();
    probe.once('error', reject);
    probe.listen(port, '127.0.0.1', () => {
      const address = probe.address();
      probe.close((error) => {
        if (error) reject(error);
        else if (typeof address === 'object' && address) resolve(address.port);
        else reject(new Error('Could not reserve a local port.'));
      });
    });
  });
}
