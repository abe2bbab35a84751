import { describeKey, type KeyPress } from '../../common/keys.ts';
import type { ProtocolSession } from './protocol.ts';

/** Sends a key press to the page that has the focus. The browser ignores whose session sends it. */
export async function sendKeyPress(
  session: ProtocolSession,
  { key, modifiers, text }: KeyPress,
): Promise<void> {
  const event = describeKey(key, modifiers);
  await Promise.all([
    session.send('Input.dispatchKeyEvent', { ...event, type: 'rawKeyDown' }),
    ...(text ? [session.send('Input.dispatchKeyEvent', { ...event, type: 'char', text })] : []),
    session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
  ]);
}
