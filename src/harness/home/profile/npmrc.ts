/** Settings for the profile's package installer, if there are no others. */
const DEFAULT_SETTING = 'side-effects-cache=false';

/** Earlier versions wrote these settings together. They harm the current package installer. */
const LEGACY_SETTINGS = ['package-import-method=clone-or-copy', 'child-concurrency=1'];

const STORE_SETTING = /^\s*store-dir\s*=\s*(\S.*)$/;

/** Returns the settings for this version. The text is the same if nothing has to change. */
export function updateProfileNpmrc(text: string): string {
  const lines = linesOf(text);
  const legacy = LEGACY_SETTINGS.map((setting) =>
    lines.findIndex((line) => content(line) === setting),
  );
  if (text !== '' && legacy.includes(-1)) return text;
  const rest = lines.filter((_, index) => !legacy.includes(index)).join('');
  return rest || DEFAULT_SETTING + lineBreakOf(text);
}

/** Returns the package store that the settings name. */
export function configuredStoreDir(text: string): string | undefined {
  return linesOf(text)
    .map(storeOf)
    .find((store) => store !== undefined);
}

/** Returns the text with this store, or undefined if it already names the store. */
export function pinStoreDir(text: string, store: string): string | undefined {
  if (configuredStoreDir(text) === store) return undefined;
  const lineBreak = lineBreakOf(text);
  const lines = linesOf(text);
  const pinned = lines.findIndex((line) => storeOf(line) !== undefined);
  if (pinned >= 0) {
    const above = lines.findLastIndex(
      (line, index) => index < pinned && content(line).trim() !== '',
    );
    lines.splice(above + 1, pinned - above);
  }
  const rest = lines.join('');
  const gap = rest === '' || rest.endsWith('\n') ? '' : lineBreak;
  return `${rest}${gap}store-dir=${store}${lineBreak}`;
}

function storeOf(line: string): string | undefined {
  return STORE_SETTING.exec(content(line))?.[1]?.trim();
}

/** Splits a text into lines, which keep their line breaks. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+/g) ?? [];
}

function content(line: string): string {
  return line.replace(/\r?\n$/, '');
}

function lineBreakOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n';
}
