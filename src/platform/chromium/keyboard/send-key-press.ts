import { describeKey, type KeyPress } from '../../../common/keys.ts';
import type { InterceptedKey } from '../bridge-channel.ts';
import type { ProtocolSession } from '../protocol.ts';

/**
 * Sends a key press to the page that has the focus. The browser ignores whose session sends it. With
 * a Cyrillic layout, for example, only the physical key tells which shortcut the user means.
 */
export async function sendKeyPress(
  session: ProtocolSession,
  { key, modifiers, text }: KeyPress,
  physical?: Pick<InterceptedKey, 'code' | 'keyCode'>,
): Promise<void> {
  const event = {
    ...describeKey(key, modifiers),
    ...(physical && { code: physical.code, windowsVirtualKeyCode: physical.keyCode }),
  };
  await Promise.all([
    session.send('Input.dispatchKeyEvent', { ...event, type: 'rawKeyDown' }),
    ...(text ? [session.send('Input.dispatchKeyEvent', { ...event, type: 'char', text })] : []),
    session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
  ]);
}
