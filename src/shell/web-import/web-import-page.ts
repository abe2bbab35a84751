import { type Bilingual, fillIn, type Language, textsIn } from '../../common/language.ts';
import type { WebHomePreview } from '../../harness/index.ts';
import type { WebImportViewModel } from '../page-api.ts';
import { webImportFindings, webImportSkipped, webImportTexts } from '../texts.ts';

/** The model is part of the page's address, and a home can have any number of plugins. */
const MAX_LISTED_PLUGINS = 100;
const MAX_TEXT_LENGTH = 300;
const MAX_LISTED_PATHS = 10;

export function buildWebImportViewModel(options: {
  readonly productName: string;
  readonly locale: Language;
  readonly preview: WebHomePreview;
  readonly notice?: string | undefined;
}): WebImportViewModel {
  const { productName, locale, preview, notice } = options;
  const { plugins, hasCredentials } = preview;
  const findings = webImportFindings;
  const format = (text: Bilingual, count = 0) => fillInCount(text[locale], count);
  return {
    locale,
    brand: productName,
    ...textsIn(webImportTexts, locale),
    stats: [
      format(findings.sessions, preview.sessionCount),
      format(findings.workspaces, preview.workspaceCount),
      format(findings.presets, preview.presetCount),
      format(hasCredentials ? findings.credentials : findings.noCredentials),
    ],
    plugins: plugins.slice(0, MAX_LISTED_PLUGINS).map((name) => name.slice(0, MAX_TEXT_LENGTH)),
    ...(plugins.length > 0 && { pluginsLabel: format(findings.plugins, plugins.length) }),
    ...(notice && { notice: notice.slice(0, MAX_TEXT_LENGTH) }),
  };
}

/** Returns a message about files that an import could not read. */
export function describeSkippedPaths(paths: readonly string[], locale: Language) {
  const named = paths.slice(0, MAX_LISTED_PATHS).map((path) => path.slice(0, MAX_TEXT_LENGTH));
  const rest = paths.length > named.length ? ['…'] : [];
  return {
    message: fillInCount(webImportSkipped.message[locale], paths.length),
    detail: [webImportSkipped.detail[locale], ...named, ...rest].join('\n'),
  };
}

function fillInCount(text: string, count: number): string {
  return fillIn(text, { n: count, s: count === 1 ? '' : 's' });
}
