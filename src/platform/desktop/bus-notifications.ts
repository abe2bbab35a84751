import type { Message, MessageBus } from 'dbus-native';
import type { ClosableNotification, NotificationDisplay } from './notifications.ts';
import type { SessionBus } from './session-bus.ts';

type Ending = 'clicked' | 'closed';
/** Callbacks for the visible notifications by their ID. */
type EndCallbacks = Map<unknown, (how: Ending) => void>;

const SERVICE = 'org.freedesktop.Notifications';
const SERVER = {
  destination: SERVICE,
  path: '/org/freedesktop/Notifications',
  interface: SERVICE,
} as const;
/** Action name for a click on the notification itself. */
const CLICK = 'default';
/** Leaves the display time to the desktop. */
const DEFAULT_DISPLAY_TIME = -1;

/** Shows notifications through the notification server of a Linux desktop. */
export function createBusNotifications(options: {
  readonly bus: SessionBus;
  readonly name: () => string;
  /** Returns the path of the app's icon. */
  readonly icon: () => string;
}): NotificationDisplay {
  const { name, icon } = options;
  const listening = new WeakMap<MessageBus, Promise<EndCallbacks>>();

  return Object.freeze<NotificationDisplay>({
    get supported() {
      return options.bus.exists;
    },
    async show({ title, body }) {
      const bus = await options.bus.connected();
      const ready = listening.get(bus) ?? listenForEndings(bus);
      listening.set(bus, ready);
      const callbacks = await ready;
      const capabilities: unknown = await bus.invoke({ ...SERVER, member: 'GetCapabilities' });
      const hasMarkup = Array.isArray(capabilities) && capabilities.includes('body-markup');
      const heading = removeNulls(title);
      const text = removeNulls(hasMarkup ? escapeMarkup(body) : body);
      const values = [name(), 0, icon(), heading, text, [CLICK, name()], {}, DEFAULT_DISPLAY_TIME];
      const call = { ...SERVER, member: 'Notify', signature: 'susssasa{sv}i', body: values };
      return new Promise<ClosableNotification>((resolve, reject) => {
        bus.invoke(call, (error: Error | null, id: unknown) => {
          if (error) return reject(error);
          const { promise: ended, resolve: end } = Promise.withResolvers<Ending>();
          // Set synchronously, because the next message may already report the end.
          callbacks.set(id, end);
          const closing = { ...SERVER, member: 'CloseNotification', signature: 'u', body: [id] };
          resolve({ ended, close: async () => bus.invoke(closing) });
        });
      });
    },
  });
}

async function listenForEndings(bus: MessageBus): Promise<EndCallbacks> {
  const callbacks: EndCallbacks = new Map();
  function end(id: unknown, how: Ending): void {
    callbacks.get(id)?.(how);
    callbacks.delete(id);
  }
  bus.connection.on('close', () => {
    for (const id of callbacks.keys()) end(id, 'closed');
  });
  bus.connection.on('message', ({ interface: from, member, body = [] }: Message) => {
    if (from !== SERVICE) return;
    const [id, action] = body;
    if (member === 'ActionInvoked' && action === CLICK) end(id, 'clicked');
    if (member === 'NotificationClosed') end(id, 'closed');
  });
  await bus.addMatch(`type='signal',sender='${SERVICE}',interface='${SERVICE}'`);
  return callbacks;
}

/** The bus rejects texts with null characters. */
function removeNulls(text: string): string {
  return text.replaceAll('\0', '');
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
