import { createBroker, type Message, sessionBus } from 'dbus-native';

/** Receives the notifications and badges of a Linux desktop, on a private D-Bus. */
export interface NotificationCenter {
  /** The variable by which the app finds the bus. */
  readonly environment: { readonly DBUS_SESSION_BUS_ADDRESS: string };
  /** All received notifications, the latest last. */
  readonly notifications: readonly DisplayedNotification[];
  /** The badges, by desktop entry, such as "orvaneai.desktop". */
  readonly badges: ReadonlyMap<string, number>;
  /** Rejects every notification from now on, for this reason. */
  refuse(reason: string): void;
  stop(): Promise<void>;
}

export interface DisplayedNotification {
  readonly app: string;
  readonly title: string;
  readonly body: string;
  readonly visible: boolean;
  /** The notification stays visible after the click, as on some desktops. */
  click(): void;
  close(): void;
}

const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
const DISMISSED = 2;
const CLOSED_BY_APP = 3;
const LAUNCHER = 'com.canonical.Unity.LauncherEntry';

export async function startNotificationCenter(): Promise<NotificationCenter> {
  const broker = createBroker();
  const address = await new Promise<string>((resolve, reject) => {
    broker.listen((error, listening) => (error ? reject(error) : resolve(listening)));
  });
  const bus = sessionBus({ busAddress: address });
  // The connection fails when the bus ends.
  bus.connection.on('error', () => {});
  const notifications: DisplayedNotification[] = [];
  const closed = new Set<number>();
  let refusal: string | undefined;

  const sendSignal = (signal: string, signature: string, ...values: readonly unknown[]) =>
    bus.sendSignal(PATH, NAME, signal, signature, [...values]);
  function remove(id: number, reason: number): void {
    closed.add(id);
    sendSignal('NotificationClosed', 'uu', id, reason);
  }
  const center = {
    GetCapabilities: () => ['actions', 'body', 'body-markup'],
    Notify(app: string, _replaces: number, _icon: string, title: string, body: string): number {
      if (refusal !== undefined) throw new Error(refusal);
      const id = notifications.length + 1;
      notifications.push({
        app,
        title,
        body,
        get visible() {
          return !closed.has(id);
        },
        click: () => sendSignal('ActionInvoked', 'us', id, 'default'),
        close: () => remove(id, DISMISSED),
      });
      return id;
    },
    CloseNotification: (id: number) => remove(id, CLOSED_BY_APP),
  };
  bus.exportInterface(center, PATH, {
    name: NAME,
    methods: {
      GetCapabilities: ['', 'as', [], []],
      Notify: ['susssasa{sv}i', 'u', [], []],
      CloseNotification: ['u', '', [], []],
    },
  });
  const badges = new Map<string, number>();
  bus.connection.on('message', ({ interface: from, member, body = [] }: Message) => {
    if (from !== LAUNCHER || member !== 'Update') return;
    const entry = String(body[0]).replace('application://', '');
    const { count, 'count-visible': visible } = Object(body[1]);
    if (visible) badges.set(entry, Number(count));
    else badges.delete(entry);
  });
  await bus.addMatch(`type='signal',interface='${LAUNCHER}'`);
  await bus.requestName(NAME, 0);

  return Object.freeze<NotificationCenter>({
    environment: { DBUS_SESSION_BUS_ADDRESS: address },
    notifications,
    badges,
    refuse(reason) {
      refusal = reason;
    },
    stop: () => new Promise<void>((resolve) => void broker.close(resolve)),
  });
}
