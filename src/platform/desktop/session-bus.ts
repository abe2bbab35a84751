import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MessageBus } from 'dbus-native';

/** Where the programs of a Linux desktop meet. */
export interface SessionBus {
  /** Whether the session has one. */
  readonly exists: boolean;
  /** The same until it is lost. Rejects when nobody answers there. */
  connected(): Promise<MessageBus>;
}

export function createSessionBus(address: () => string | undefined): SessionBus {
  let connection: Promise<MessageBus> | undefined;
  const forget = () => {
    connection = undefined;
  };

  async function connect(): Promise<MessageBus> {
    // Loaded when it is needed: many runs have nothing to say there.
    const { sessionBus } = await import('dbus-native');
    const bus = sessionBus({ busAddress: String(address()) });
    // Whoever waits for an answer hears of it all the same.
    bus.connection.on('error', () => {});
    bus.connection.on('close', forget);
    await bus.invokeDbus({ member: 'GetId' });
    return bus;
  }

  return Object.freeze<SessionBus>({
    get exists() {
      return address() !== undefined;
    },
    connected() {
      connection ??= connect();
      connection.catch(forget);
      return connection;
    },
  });
}

/** Nothing where the session has no bus. */
export function sessionBusAddress(variables: NodeJS.ProcessEnv): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: directory } = variables;
  if (address || !directory) return address || undefined;
  const socket = join(directory, 'bus');
  return existsSync(socket) ? `unix:path=${socket}` : undefined;
}
