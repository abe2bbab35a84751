import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Message, MessageBus } from 'dbus-native';
import type { Notifications, ShownNotification } from '../platform.ts';

type Ending = 'clicked' | 'closed';

/** The programs of the session meet there, and one of them shows the notifications of all. */
interface Bus {
  readonly bus: MessageBus;
  /** Of the notifications on show, by their number. */
  readonly endings: Map<unknown, (how: Ending) => void>;
}

const SERVICE = 'org.freedesktop.Notifications';
const CENTRE = {
  destination: SERVICE,
  path: '/org/freedesktop/Notifications',
  interface: SERVICE,
} as const;
/** What a click on the notification itself is called there. */
const CLICK = 'default';
/** The desktop decides how long one is seen. */
const ITS_USUAL_TIME = -1;

/** Of a Linux desktop. */
export function createBusNotifications(options: {
  /** Of the session's bus. */
  readonly address: () => string | undefined;
  readonly name: () => string;
  /** The path of a picture. */
  readonly icon: () => string;
}): Notifications {
  const { address, name, icon } = options;
  let connection: Promise<Bus> | undefined;

  function connected(): Promise<Bus> {
    const forget = () => {
      connection = undefined;
    };
    connection ??= connect(String(address()), forget);
    connection.catch(forget);
    return connection;
  }

  return Object.freeze<Notifications>({
    get supported() {
      return address() !== undefined;
    },
    async show({ title, body }) {
      const { bus, endings } = await connected();
      const abilities: unknown = await bus.invoke({ ...CENTRE, member: 'GetCapabilities' });
      const marked = Array.isArray(abilities) && abilities.includes('body-markup');
      const text = marked ? asMarkup(body) : body;
      const values = [name(), 0, icon(), title, text, [CLICK, name()], {}, ITS_USUAL_TIME];
      const call = { ...CENTRE, member: 'Notify', signature: 'susssasa{sv}i', body: values };
      return new Promise<ShownNotification>((resolve, reject) => {
        bus.invoke(call, (error: Error | null, id: unknown) => {
          if (error) return reject(error);
          const { promise: ended, resolve: end } = Promise.withResolvers<Ending>();
          // At once: its end can be the very next that the bus has to say.
          endings.set(id, end);
          resolve({ ended });
        });
      });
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

async function connect(busAddress: string, onGone: () => void): Promise<Bus> {
  // Loaded with the first notification: most runs never show one.
  const { sessionBus } = await import('dbus-native');
  const bus = sessionBus({ busAddress });
  const endings: Bus['endings'] = new Map();
  function end(id: unknown, how: Ending): void {
    endings.get(id)?.(how);
    endings.delete(id);
  }
  // Whoever waits for an answer hears of it all the same.
  bus.connection.on('error', () => {});
  bus.connection.on('close', () => {
    onGone();
    for (const id of endings.keys()) end(id, 'closed');
  });
  bus.connection.on('message', ({ interface: from, member, body = [] }: Message) => {
    if (from !== SERVICE) return;
    const [id, action] = body;
    if (member === 'ActionInvoked' && action === CLICK) end(id, 'clicked');
    if (member === 'NotificationClosed') end(id, 'closed');
  });
  await bus.addMatch(`type='signal',sender='${SERVICE}',interface='${SERVICE}'`);
  return { bus, endings };
}

function asMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
