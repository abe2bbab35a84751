// Checks that imports of values follow the layers of src/. Types may be imported from everywhere
// except the shell.
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';

interface Import {
  /** "file:line", which editors can open. */
  readonly at: string;
  readonly from: Place;
  readonly to: Place;
}

interface Place {
  /** The top folder, such as "src" or "tests". */
  readonly area: string;
  /** The folder in the area, such as "common" or "harness". */
  readonly part: string;
  /** The path in that folder. */
  readonly file: string;
}

/** Folders import values only from their own step or a lower one. Other folders are subsystems. */
const STEPS: Readonly<Record<string, number>> = {
  common: 0,
  platform: 1,
  // Both browsers use it, so it must not depend on either.
  'page-automation': 2,
  shell: 4,
  'main.ts': 5,
};
const SUBSYSTEM = 3;
const step = ({ part }: Place) => STEPS[part] ?? SUBSYSTEM;

/** The files of a subsystem that code in pages may import. */
const PAGE_SIDE = ['page-api.ts', 'page.ts', 'texts.ts'];
/** The folders of src/ whose code runs in pages. */
const PAGES = ['page-bridge', 'pages', 'chrome-extension'];
/**
 * Other files that pages and the Chrome extension may import. The rules for code in pages apply to
 * them.
 */
const SHARED_WITH_PAGES = [
  'page-automation/actions/page/input-kind.ts',
  'page-automation/handoff.ts',
  'page-automation/harness-ids.ts',
  'page-automation/secrets/page/secret-fields.ts',
  'page-automation/settings/high-risk-settings.ts',
  'page-automation/settings/site-access.ts',
  'page-automation/settings/site-pattern.ts',
  'page-automation/settings/site-rule.ts',
  'page-bridge/closed-shadow-tree.ts',
];

const RULES: readonly (readonly [words: string, breaks: (entry: Import) => boolean])[] = [
  [
    'peers/ and tests/ take from src/ only types and wire constants (wire.ts).',
    ({ from, to }) => from.area !== 'src' && to.area === 'src' && to.file !== 'wire.ts',
  ],
  [
    'The product takes nothing from peers/ or tests/; only its own tests do.',
    ({ at, from, to }) => from.area === 'src' && to.area !== 'src' && !isTestCode(at),
  ],
  [
    'What runs in pages takes from src/ only common/, page-api.ts, page.ts with its folder, texts.ts, and what it shares with the extension.',
    ({ at, from, to }) =>
      within(from, to) &&
      runsInPages(from) &&
      !isTestCode(at) &&
      to.part !== 'common' &&
      !isPageSide(to) &&
      !(basename(from.file) === 'page.ts' && dirname(from.file) === dirname(to.file)) &&
      !(PAGES.includes(from.part) && from.part === to.part),
  ],
  [
    'Values go one way: common <- platform <- page-automation <- subsystems <- shell.',
    ({ from, to }) => within(from, to) && !runsInPages(from) && step(from) < step(to),
  ],
  [
    'Another folder of src/ is reached through its index.ts; tests also use its test helpers.',
    ({ at, from, to }) =>
      within(from, to) &&
      !runsInPages(from) &&
      from.part !== to.part &&
      to.part !== 'common' &&
      to.file !== 'index.ts' &&
      !(isTestCode(at) && /(^|\/)test-/.test(to.file)),
  ],
];

const VALUES = /^(?:import|export)\b(?! type\b)(?:[^'";]*?\bfrom)?\s*'(\.[^']+)'/gm;
const TYPES = /^(?:import|export) type\b[^'";]*?\bfrom\s*'(\.[^']+)'/gm;

const files = globSync('{src,peers,tests}/**/*.ts', { exclude: ['**/node_modules'] });
const imports = files.flatMap((path) => importsOf(path, VALUES));
const problems = imports.flatMap((entry) => [
  ...RULES.filter(([, breaks]) => breaks(entry)).map(([words]) => `${entry.at}  ${words}`),
  ...(closesCircle(entry)
    ? [`${entry.at}  ${entry.from.part}/ and ${entry.to.part}/ import each other in a circle.`]
    : []),
]);
for (const { at, from, to } of files.flatMap((path) => importsOf(path, TYPES))) {
  if (within(from, to) && to.part === 'shell' && step(from) < step(to) && !runsInPages(from)) {
    problems.push(`${at}  Nothing below the shell knows it, not even its types.`);
  }
  if (within(from, to) && from.part === 'page-automation' && isBrowser(to) && !isTestCode(at)) {
    problems.push(`${at}  page-automation/ serves both browsers, so it uses no types of either.`);
  }
}
for (const problem of problems) console.error(problem);
process.exitCode = problems.length > 0 ? 1 : 0;

function within(from: Place, to: Place): boolean {
  return from.area === 'src' && to.area === 'src';
}

function isBrowser({ part }: Place): boolean {
  return part === 'browser' || part === 'chrome';
}

function isTestCode(at: string): boolean {
  return /\.test\.ts:|\/test-/.test(at);
}

function runsInPages(place: Place): boolean {
  return PAGES.includes(place.part) || isPageSide(place);
}

function isPageSide(place: Place): boolean {
  const { part, file } = place;
  return (
    (!['common', 'platform'].includes(part) && PAGE_SIDE.includes(basename(file))) ||
    SHARED_WITH_PAGES.includes(`${part}/${file}`)
  );
}

function importsOf(path: string, pattern: RegExp): readonly Import[] {
  const text = readFileSync(path, 'utf8');
  return [...text.matchAll(pattern)].map((match) => ({
    at: `${path}:${text.slice(0, match.index).split('\n').length}`,
    from: placeOf(path),
    to: placeOf(join(dirname(path), match[1] ?? '')),
  }));
}

function placeOf(path: string): Place {
  const [area = '', part = '', ...rest] = path.split(sep);
  return { area, part, file: rest.join('/') };
}

/** Returns true if the imported subsystem also depends on the importing one. */
function closesCircle({ from, to }: Import): boolean {
  if (!within(from, to) || from.part === to.part) return false;
  if (step(from) !== SUBSYSTEM || step(to) !== SUBSYSTEM) return false;
  const reached = new Set([to.part]);
  for (const part of reached) {
    for (const entry of imports) {
      if (within(entry.from, entry.to) && entry.from.part === part) reached.add(entry.to.part);
    }
  }
  return reached.has(from.part);
}
