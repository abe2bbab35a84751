import type { AppServices } from '../app-services.ts';
import { showProblem, showUnexpectedError } from '../errors.ts';
import { sessionExportNotReady } from '../texts.ts';

/** Opens the export dialog of the agent's page. Returns false if the page has not loaded yet. */
const OPEN = `(() => {
  const sessionExport = globalThis.__orvaneAiSessionExport;
  if (typeof sessionExport?.open !== 'function') return false;
  sessionExport.open();
  return true;
})()`;

/** Opens the dialog in which the user exports the session's log. */
export async function openSessionExport(services: AppServices): Promise<void> {
  const owner = services.window.current;
  try {
    if (await owner?.page.evaluate(OPEN)) return;
  } catch (error) {
    showUnexpectedError(services, error);
    return;
  }
  await showProblem(services, sessionExportNotReady[services.locale()], { owner });
}
