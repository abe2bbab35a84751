// Creates an installed build in out/. The command line names its environment, which is production
// by default.
import { constants, cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { brandConfig, isZavroEnvironment } from '../src/common/brand.ts';
import { build } from './build.ts';

const root = dirname(import.meta.dirname);

/**
 * Writes the resources and the code of an installed build. Returns the folder of the code, to which
 * the packages must still be added.
 */
export async function createInstalledResources(
  resources: string,
  description: { readonly version: string; readonly zavroEnvironment: string },
): Promise<string> {
  await build();
  const code = join(resources, 'app');
  copy('build', resources);
  copy('build/app-icon.png', join(resources, 'icon.png'));
  copy('build', join(code, 'build'));
  const { type, main } = readJson('package.json');
  writeFileSync(join(code, 'package.json'), JSON.stringify({ ...description, type, main }));
  return code;
}

/** The script that starts the build. It is next to the folder with the resources. */
const STARTER =
  process.platform === 'win32'
    ? {
        ending: '.cmd',
        text: '@"%~dp0resources\\app\\node_modules\\node\\bin\\node.exe" "%~dp0resources\\app" %*\r\n',
      }
    : {
        ending: '',
        text: `#!/bin/sh
code=$(dirname "$(readlink -f "$0")")/resources/app
exec "$code/node_modules/node/bin/node" "$code" "$@"
`,
      };

async function makeInstalledBuild(environment = 'production'): Promise<string> {
  if (!isZavroEnvironment(environment)) throw new Error(`No environment is called ${environment}.`);
  const { productName, packageName } = brandConfig.identities[environment];
  const folder = join(root, 'out', productName);
  rmSync(folder, { recursive: true, force: true });
  const { version } = readJson('package.json');
  const code = await createInstalledResources(join(folder, 'resources'), {
    version,
    zavroEnvironment: environment,
  });
  for (const path of shippedPackages()) copy(path, join(code, path));
  const starter = join(folder, packageName + STARTER.ending);
  writeFileSync(starter, STARTER.text, { mode: 0o755 });
  return starter;
}

/** Returns the packages that the running app needs, including the harness. */
function shippedPackages(): readonly string[] {
  const packages: Readonly<Record<string, { readonly dev?: boolean }>> =
    readJson('package-lock.json').packages;
  return Object.entries(packages)
    .filter(([path, { dev }]) => path !== '' && !dev && !path.includes('/node_modules/'))
    .map(([path]) => path)
    .filter((path) => existsSync(join(root, path)));
}

/** Folder from which the package "node" has copied its program. */
const SECOND_NODE = join(root, 'node_modules', 'node', 'node_modules');
/** Copies of the program in "@pnpm", which the app uses, and scripts that start such a copy. */
const SECOND_PNPM = ['pnpm', 'pn', 'pnpx', 'pnx']
  .flatMap((name) => [name, `${name}.exe`])
  .map((name) => join(root, 'node_modules', 'pnpm', name));
const SECOND_COPIES = new Set([SECOND_NODE, ...SECOND_PNPM]);

function copy(path: string, target: string): void {
  cpSync(join(root, path), target, {
    recursive: true,
    filter: (source) => !SECOND_COPIES.has(source),
    verbatimSymlinks: true,
    // Saves disk space on file systems that support it.
    mode: constants.COPYFILE_FICLONE,
  });
}

function readJson(path: string) {
  return JSON.parse(readFileSync(join(root, path), 'utf8'));
}

if (import.meta.main) console.log(await makeInstalledBuild(process.argv[2]));
