import { createBroker, sessionBus } from 'dbus-native';

/** What shows the notifications of a Linux desktop, on a bus of its own. */
export interface NotificationCentre {
  /** Where the app, or its platform, finds the bus. */
  readonly environment: { readonly DBUS_SESSION_BUS_ADDRESS: string };
  /** All that came, the latest last. */
  readonly notifications: readonly ShownNotification[];
  /** Refuses from now on, for this reason. */
  refuse(reason: string): void;
  stop(): Promise<void>;
}

export interface ShownNotification {
  readonly app: string;
  readonly title: string;
  readonly body: string;
  click(): void;
  close(): void;
}

const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';
const DISMISSED = 2;

export async function startNotificationCentre(): Promise<NotificationCentre> {
  const broker = createBroker();
  const address = await new Promise<string>((resolve, reject) => {
    broker.listen((error, listening) => (error ? reject(error) : resolve(listening)));
  });
  const bus = sessionBus({ busAddress: address });
  // It ends with the bus, whatever it was about to say.
  bus.connection.on('error', () => {});
  const notifications: ShownNotification[] = [];
  let refusal: string | undefined;

  const say = (signal: string, signature: string, ...values: readonly unknown[]) =>
    bus.sendSignal(PATH, NAME, signal, signature, [...values]);
  const centre = {
    GetCapabilities: () => ['actions', 'body', 'body-markup'],
    Notify(app: string, _replaces: number, _icon: string, title: string, body: string): number {
      if (refusal !== undefined) throw new Error(refusal);
      const id = notifications.length + 1;
      const close = () => say('NotificationClosed', 'uu', id, DISMISSED);
      const click = () => {
        say('ActionInvoked', 'us', id, 'default');
        close();
      };
      notifications.push({ app, title, body, click, close });
      return id;
    },
  };
  bus.exportInterface(centre, PATH, {
    name: NAME,
    methods: {
      GetCapabilities: ['', 'as', [], []],
      Notify: ['susssasa{sv}i', 'u', [], []],
    },
  });
  await bus.requestName(NAME, 0);

  return Object.freeze<NotificationCentre>({
    environment: { DBUS_SESSION_BUS_ADDRESS: address },
    notifications,
    refuse(reason) {
      refusal = reason;
    },
    stop: () => new Promise<void>((resolve) => void broker.close(resolve)),
  });
}
