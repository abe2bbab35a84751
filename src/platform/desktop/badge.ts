import type { SessionBus } from './session-bus.ts';

/** The docks of Linux desktops listen for it, whoever sends it, and forget the number with its sender. */
const LAUNCHER = {
  path: '/com/canonical/unity/launcherentry/1',
  interface: 'com.canonical.Unity.LauncherEntry',
} as const;

/** Of a Linux desktop. `entry` is the file that describes the app there. */
export async function setDockBadge(
  { connected }: SessionBus,
  entry: string | undefined,
  count: number,
): Promise<void> {
  if (!entry) throw new Error('The desktop does not know the app.');
  const bus = await connected();
  const { Variant } = await import('dbus-native');
  const look = { count: new Variant('x', count), 'count-visible': count > 0 };
  const values = [`application://${entry}`, look];
  bus.sendSignal(LAUNCHER.path, LAUNCHER.interface, 'Update', 'sa{sv}', values);
}
