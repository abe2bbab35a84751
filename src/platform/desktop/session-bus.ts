import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MessageBus } from 'dbus-native';

/** The D-Bus session bus, which connects the programs of a Linux desktop. */
export interface SessionBus {
  /** False if the desktop session has no bus. */
  readonly exists: boolean;
  /**
   * Returns the connection, and opens a new one after a loss. Rejects if the bus does not respond.
   */
  connected(): Promise<MessageBus>;
}

export function createSessionBus(address: () => string | undefined): SessionBus {
  let connection: Promise<MessageBus> | undefined;
  const forget = () => {
    connection = undefined;
  };

  async function connect(): Promise<MessageBus> {
    // Imported on demand, because many runs never use the bus.
    const { sessionBus } = await import('dbus-native');
    const bus = sessionBus({ busAddress: String(address()) });
    // Pending calls reject anyway.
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

/** Returns undefined if the session has no bus. */
export function sessionBusAddress(variables: NodeJS.ProcessEnv): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: directory } = variables;
  if (address || !directory) return address || undefined;
  const socket = join(directory, 'bus');
  return existsSync(socket) ? `unix:path=${socket}` : undefined;
}
