import { createServer } from 'node:net';

/** Where one of the app's own loopback servers listens, and the secret that it checks. */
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

/** A peer on this machine. A dual-stack socket writes IPv4 peers behind "::ffff:". */
export function isLoopbackAddress(address: string | undefined): boolean {
  const plain = address?.startsWith('::ffff:') ? address.slice('::ffff:'.length) : address;
  return plain === '127.0.0.1' || plain === '::1';
}

/** The preferred port when it can be bound, else one that the system picks. It is probed, not held. */
export async function reserveLoopbackPort(preferredPort: number): Promise<ReservedPort> {
  try {
    return { port: await reservePort(preferredPort), usedPreferredPort: true };
  } catch {
    return { port: await reservePort(0), usedPreferredPort: false };
  }
}

/** Binds the port on 127.0.0.1 and lets it go again; 0 asks the system for any free one. */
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
