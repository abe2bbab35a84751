import { describeKey, type KeyPress } from '../../common/keys.ts';
import type { ProtocolSession } from './protocol.ts';

/** Whichever page it is sent to, a key reaches the one that has the keyboard. */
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
