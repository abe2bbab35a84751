import type { AppContext } from '../context.ts';
import { showProblem, showUnexpectedError } from '../errors.ts';
import { harnessLocale } from '../preferences.ts';
import { sessionExportNotReady } from '../texts.ts';

/** The agent's page has it, once it stands. */
const OPEN = `(() => {
  const sessionExport = globalThis.__orvaneAiSessionExport;
  if (typeof sessionExport?.open !== 'function') return false;
  sessionExport.open();
  return true;
})()`;

/** Has the agent's page open what it keeps a session's log with. */
export async function openSessionExport(app: AppContext): Promise<void> {
  const owner = app.window.current;
  try {
    if (await owner?.page.evaluate(OPEN)) return;
  } catch (error) {
    showUnexpectedError(app, error);
    return;
  }
  await showProblem(app, sessionExportNotReady[harnessLocale(app)], { owner });
}
