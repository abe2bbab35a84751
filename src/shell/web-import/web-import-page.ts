import { type Bilingual, type Language, textsIn } from '../../common/language.ts';
import type { WebHomePreview } from '../../harness/index.ts';
import type { WebImportViewModel } from '../channels.ts';
import { webImportFindings, webImportTexts } from '../texts.ts';

/** The model travels in the page's address, and a file may hold names without end. */
const MOST_PLUGINS_NAMED = 100;
const LONGEST_TEXT = 300;

export function buildWebImportViewModel(options: {
  readonly productName: string;
  readonly locale: Language;
  readonly preview: WebHomePreview;
  readonly notice?: string | undefined;
}): WebImportViewModel {
  const { productName, locale, preview, notice } = options;
  const { plugins, hasCredentials } = preview;
  const findings = webImportFindings;
  const say = (text: Bilingual, count = 0) =>
    text[locale].replace('{n}', String(count)).replace('{s}', count === 1 ? '' : 's');
  return {
    locale,
    brand: productName,
    ...textsIn(webImportTexts, locale),
    stats: [
      say(findings.sessions, preview.sessionCount),
      say(findings.workspaces, preview.workspaceCount),
      say(findings.presets, preview.presetCount),
      say(hasCredentials ? findings.credentials : findings.noCredentials),
    ],
    plugins: plugins.slice(0, MOST_PLUGINS_NAMED).map((name) => name.slice(0, LONGEST_TEXT)),
    ...(plugins.length > 0 && { pluginsLabel: say(findings.plugins, plugins.length) }),
    ...(notice && { notice: notice.slice(0, LONGEST_TEXT) }),
  };
}
