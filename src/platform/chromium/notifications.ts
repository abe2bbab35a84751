import { randomUUID } from 'node:crypto';
import type { ClosableNotification } from '../desktop/notifications.ts';
import type { NotificationText } from '../platform.ts';

/**
 * By way of the browser, which knows how on every system. People see its name on the notification,
 * and a button for its settings.
 */
export async function showNotification(
  { title, body }: NotificationText,
  /** In a page that may show them. */
  runScript: (expression: string) => Promise<unknown>,
): Promise<ClosableNotification> {
  // The page keeps it, or would forget it before it is clicked.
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
