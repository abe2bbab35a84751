import { randomUUID } from 'node:crypto';
import type { ClosableNotification } from '../desktop/notifications.ts';
import type { NotificationText } from '../platform.ts';

/**
 * Shows a notification through the browser, which supports every system. The notification has the
 * browser's name, and a button for the browser's settings.
 */
export async function showNotification(
  { title, body }: NotificationText,
  /** Runs a script in a page that may show notifications. */
  runScript: (expression: string) => Promise<unknown>,
): Promise<ClosableNotification> {
  // A global variable keeps the object alive until the notification is clicked or closed.
  const kept = `globalThis[${JSON.stringify(randomUUID())}]`;
  const first = (...events: readonly string[]) =>
    `new Promise((resolve) => {
      for (const event of ${JSON.stringify(events)}) {
        ${kept}.addEventListener(event, () => resolve(event));
      }
    })`;
  const event = await runScript(`
    ${kept} = new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} });
    ${kept}.ended = ${first('click', 'close')};
    ${first('show', 'error')}`);
  if (event !== 'show') throw new Error('The system shows no notifications of the browser.');
  // A click does not close it on every system.
  const forget = `${kept}.ended.finally(() => { ${kept}.close(); delete ${kept}; })`;
  const ended = runScript(forget).then(
    (last) => (last === 'click' ? 'clicked' : 'closed'),
    () => 'closed' as const,
  );
  return { ended, close: () => runScript(`${kept}?.close()`) };
}
