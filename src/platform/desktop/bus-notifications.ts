import type { Message, MessageBus } from 'dbus-native';
import type { ClosableNotification, NotificationDisplay } from './notifications.ts';
import type { SessionBus } from './session-bus.ts';

type Ending = 'clicked' | 'closed';
/** Callbacks for the visible notifications by their ID. */
type Endings = Map<unknown, (how: Ending) => void>;

const SERVICE = 'org.freedesktop.Notifications';
const CENTRE = {
  destination: SERVICE,
  path: '/org/freedesktop/Notifications',
  interface: SERVICE,
} as const;
/** Action name for a click on the notification itself. */
const CLICK = 'default';
/** Leaves the display time to the desktop. */
const ITS_USUAL_TIME = -1;

/** Shows notifications through the notification server of a Linux desktop. */
export function createBusNotifications(options: {
  readonly bus: SessionBus;
  readonly name: () => string;
  /** Returns the path of the app's icon. */
  readonly icon: () => string;
}): NotificationDisplay {
  const { name, icon } = options;
  const followed = new WeakMap<MessageBus, Promise<Endings>>();

  return Object.freeze<NotificationDisplay>({
    get supported() {
      return options.bus.exists;
    },
    async show({ title, body }) {
      const bus = await options.bus.connected();
      const following = followed.get(bus) ?? followEndings(bus);
      followed.set(bus, following);
      const endings = await following;
      const abilities: unknown = await bus.invoke({ ...CENTRE, member: 'GetCapabilities' });
      const marked = Array.isArray(abilities) && abilities.includes('body-markup');
      const heading = withoutZeros(title);
      const text = withoutZeros(marked ? asMarkup(body) : body);
      const values = [name(), 0, icon(), heading, text, [CLICK, name()], {}, ITS_USUAL_TIME];
      const call = { ...CENTRE, member: 'Notify', signature: 'susssasa{sv}i', body: values };
      return new Promise<ClosableNotification>((resolve, reject) => {
        bus.invoke(call, (error: Error | null, id: unknown) => {
          if (error) return reject(error);
          const { promise: ended, resolve: end } = Promise.withResolvers<Ending>();
          // Set synchronously, because the next message may already report the end.
          endings.set(id, end);
          const closing = { ...CENTRE, member: 'CloseNotification', signature: 'u', body: [id] };
          resolve({ ended, close: async () => bus.invoke(closing) });
        });
      });
    },
  });
}

async function followEndings(bus: MessageBus): Promise<Endings> {
  const endings: Endings = new Map();
  function end(id: unknown, how: Ending): void {
    endings.get(id)?.(how);
    endings.delete(id);
  }
  bus.connection.on('close', () => {
    for (const id of endings.keys()) end(id, 'closed');
  });
  bus.connection.on('message', ({ interface: from, member, body = [] }: Message) => {
    if (from !== SERVICE) return;
    const [id, action] = body;
    if (member === 'ActionInvoked' && action === CLICK) end(id, 'clicked');
    if (member === 'NotificationClosed') end(id, 'closed');
  });
  await bus.addMatch(`type='signal',sender='${SERVICE}',interface='${SERVICE}'`);
  return endings;
}

/** The bus rejects texts with null characters. */
function withoutZeros(text: string): string {
  return text.replaceAll('\0', '');
}

function asMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
