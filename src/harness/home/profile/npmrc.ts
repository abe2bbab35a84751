/** What stands in a profile's settings for its package installer when nothing else does. */
const DEFAULT_SETTING = 'side-effects-cache=false';

/** Written together by earlier versions, and harmful to the installer of today. */
const LEGACY_SETTINGS = ['package-import-method=clone-or-copy', 'child-concurrency=1'];

const STORE_SETTING = /^\s*store-dir\s*=\s*(\S.*)$/;

/** The settings as this version wants them; the same text when nothing is to be changed. */
export function updateProfileNpmrc(text: string): string {
  const lines = linesOf(text);
  const legacy = LEGACY_SETTINGS.map((setting) =>
    lines.findIndex((line) => content(line) === setting),
  );
  if (text !== '' && legacy.includes(-1)) return text;
  const rest = lines.filter((_, index) => !legacy.includes(index)).join('');
  return rest || DEFAULT_SETTING + lineBreakOf(text);
}

/** The store that the installer is told to use. */
export function configuredStoreDir(text: string): string | undefined {
  return linesOf(text)
    .map(storeOf)
    .find((store) => store !== undefined);
}

/** Nothing when the text names that store already. */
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

/** Each with its line break. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+/g) ?? [];
}

function content(line: string): string {
  return line.replace(/\r?\n$/, '');
}

function lineBreakOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n';
}
