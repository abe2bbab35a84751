import { basename, join } from 'node:path';
import { describeError } from '../../common/errors.ts';
import type { DesktopWindow, Download } from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { showProblem } from '../errors.ts';
import { downloadFailed, saveDownloadTitle } from '../texts.ts';

/** Asks the user where to save a file whose link they clicked. The download continues meanwhile. */
export async function saveDownload(
  core: CoreServices,
  download: Download,
  window: DesktopWindow,
): Promise<void> {
  const { application, dialogs } = core.platform;
  const locale = core.locale();
  try {
    const title = saveDownloadTitle[locale];
    const suggestion = join(application.path('downloads'), basename(download.suggestedName));
    const path = await dialogs.pickSavePath({ title, suggestion }, window);
    if (path === undefined) download.cancel();
    else await download.save(path);
  } catch (error) {
    download.cancel();
    core.log(`[desktop] a download was not saved: ${describeError(error)}`);
    const detail = describeError(error);
    await showProblem(core, downloadFailed[locale], { detail, owner: window });
  }
}
