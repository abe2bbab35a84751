import type { SessionBus } from './session-bus.ts';

/** Signal that Linux docks listen for. They remove the number when its sender disconnects. */
const LAUNCHER_ENTRY = {
  path: '/com/canonical/unity/launcherentry/1',
  interface: 'com.canonical.Unity.LauncherEntry',
} as const;

/**
 * Shows the number on the app's icon in a Linux dock. `entry` is the file that describes the app to
 * the desktop. Does nothing in a session without a bus, because it has no dock either.
 */
export async function setDockBadge(
  { exists, connected }: SessionBus,
  entry: string | undefined,
  count: number,
): Promise<void> {
  if (!exists) return;
  if (!entry) throw new Error('The desktop does not know the app.');
  const bus = await connected();
  const { Variant } = await import('dbus-native');
  const properties = { count: new Variant('x', count), 'count-visible': count > 0 };
  const values = [`application://${entry}`, properties];
  bus.sendSignal(LAUNCHER_ENTRY.path, LAUNCHER_ENTRY.interface, 'Update', 'sa{sv}', values);
}
