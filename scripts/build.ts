import { randomUUID } from 'node:crypto';
import { existsSync, globSync, statSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { withExtensionVersion } from './extension-version.ts';

const root = dirname(import.meta.dirname);
const output = join(root, 'build');
/** Records when the folder was built, and from which files. */
const stamp = join(output, '.stamp.json');

const pageCode = {
  'page-bridge': 'src/page-bridge/main.ts',
  'windows-menu': 'src/page-bridge/windows-menu/main.ts',
  splash: 'src/pages/splash.ts',
  login: 'src/pages/login.ts',
  'web-import': 'src/pages/web-import.ts',
  pages: 'src/pages/pages.css',
  'guest-filter': 'src/page-automation/addresses/guest-filter.ts',
  'feishu-sockets': 'src/feishu-bot/network/page/sockets.ts',
  'chrome-extension/worker': 'src/chrome-extension/worker.ts',
  'chrome-extension/in-page': 'src/chrome-extension/in-page.ts',
  'chrome-extension/permissions': 'src/chrome-extension/permissions.ts',
  'chrome-extension/page': 'src/chrome-extension/page.css',
  'platform/outer': 'src/platform/chromium/page/outer.ts',
  'platform/private-world': 'src/platform/chromium/page/private-world.ts',
  'platform/hidden-page': 'src/platform/chromium/page/hidden-page.ts',
  'platform/page-world': 'src/platform/chromium/page/page-world.ts',
};
const entryCode = {
  // Compiled, because Node would spend most of the start on stripping the types.
  main: 'src/main.ts',
  // Runs in the harness's process, which does not load the app's code.
  'harness-node-entry': 'src/harness/node-entry.ts',
  // Chrome starts it, also while the app is not running.
  'chrome-native-host': 'src/chrome/native-host.ts',
};
/** The agent runtime's stand-in. Loading its many small files would delay every start. */
const standInCode = { harness: 'peers/harness/harness.ts' };
const standInPage = {
  main: 'peers/harness/page/main.ts',
  style: 'peers/harness/page/style.css',
  index: 'peers/harness/page/index.html',
  'ravk-desktop-logo': 'peers/harness/page/ravk-desktop-logo.png',
};
const standInOutput = join(root, 'peers', 'harness', 'build');
const appCode = {
  // One bundle loads four times faster than hundreds of files, and needs less memory.
  app: 'src/shell/index.ts',
};
/** Loaded from node_modules when needed: one is a native module, the other is rarely used. */
const external = ['@napi-rs/keyring', 'dbus-native'];
const copied = [
  'src/pages/*.html',
  'src/{browser,chrome,page-automation}/**/page/*.ts',
  'src/chrome-extension/*.{html,json}',
  'resources/**',
];

/**
 * Builds everything that the running app reads into build/, if a source has changed. Several apps
 * may start at once, so every file is replaced atomically.
 */
export async function build(): Promise<void> {
  if (await isUpToDate()) return;
  const builtAt = Date.now();
  const { build: bundle } = await import('esbuild');
  const common = {
    absWorkingDir: root,
    outdir: output,
    bundle: true,
    metafile: true,
    write: false,
  } as const;
  const node = { ...common, external, platform: 'node', sourcemap: true } as const;
  const bundles = await Promise.all([
    bundle({
      ...common,
      entryPoints: pageCode,
      format: 'iife',
      loader: { '.svg': 'dataurl' },
    }),
    bundle({
      ...node,
      outdir: standInOutput,
      entryPoints: standInCode,
      format: 'esm',
      packages: 'external',
    }),
    bundle({
      ...common,
      outdir: standInOutput,
      entryPoints: standInPage,
      format: 'esm',
      loader: { '.html': 'copy', '.png': 'copy' },
    }),
    bundle({ ...node, entryPoints: entryCode, format: 'esm', outExtension: { '.js': '.mjs' } }),
    bundle({
      ...node,
      entryPoints: appCode,
      // As an ES module, the import of Node's HTTP module would also load its whole fetch client.
      format: 'cjs',
      outExtension: { '.js': '.cjs' },
      banner: { js: "const codeAddress = require('node:url').pathToFileURL(__filename).href;" },
      define: { 'import.meta.url': 'codeAddress' },
    }),
  ]);
  const outputFiles = bundles.flatMap((bundled) => bundled.outputFiles);
  const sources = copied.flatMap((pattern) => globSync(pattern, { cwd: root }));
  const outputs = Map.groupBy(sources, outputPathOf);
  for (const [path, [one, other]] of outputs) {
    if (other) throw new Error(`Both ${one} and ${other} would become ${path}. Rename one.`);
  }
  const copies = sources
    .filter((source) => statSync(join(root, source)).isFile())
    .map(async (source) => ({
      path: join(output, outputPathOf(source)),
      contents: await readFile(join(root, source)),
    }));
  const files = withExtensionVersion([...outputFiles, ...(await Promise.all(copies))]);
  await Promise.all(files.map(({ path, contents }) => replaceFile(path, contents)));
  const inputs = [
    ...bundles
      .flatMap(({ metafile }) => Object.keys(metafile.inputs))
      // The path of a style sheet that is imported as text ends with its import attribute.
      .map((path) => path.replace(/ with \{.*$/, ''))
      .filter((path) => !path.startsWith('node_modules')),
    'package-lock.json',
    ...sources,
    relative(root, import.meta.filename),
    'scripts/extension-version.ts',
  ];
  await replaceFile(stamp, JSON.stringify({ builtAt, inputs }));
}

async function isUpToDate(): Promise<boolean> {
  try {
    const { builtAt, inputs } = JSON.parse(await readFile(stamp, 'utf8'));
    if (!existsSync(standInOutput)) return false;
    // The list includes folders, which change when a file is added or removed.
    return inputs.every((path: string) => statSync(join(root, path)).ctimeMs < builtAt);
  } catch {
    return false;
  }
}

/**
 * Returns the path in build/. The files of resources/ and src/pages/ move to its top, like the
 * folders page/ and chrome-extension/.
 */
function outputPathOf(source: string): string {
  return source.replace(/^(src.pages|resources|src.+(?=.page.)|src(?=.chrome-extension))./, '');
}

async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporary = `${path}.${randomUUID()}.tmp`;
  await writeFile(temporary, content);
  await rename(temporary, path);
}

if (import.meta.main) await build();
