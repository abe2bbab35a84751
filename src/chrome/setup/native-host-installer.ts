import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { writeFileDurably } from '../../common/atomic-files.ts';
import { errorClassOf } from '../../common/errors.ts';
import { readIfPresent } from '../../common/files.ts';
import { parseJsonObject, serialize } from '../../common/records.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { type Platform, REGISTRY_TOOL, type SystemName } from '../../platform/index.ts';
import type { NativeHostInstaller } from '../link/bridge.ts';
import { type ChromeExtensionIds, originOfExtension } from '../link/extensions.ts';

export interface NativeHostOptions {
  readonly system: SystemName;
  readonly hostName: string;
  readonly homeDirectory: string;
  readonly bridgeDirectory: string;
  /** The program that runs the script. */
  readonly runtimeExecutable: string;
  /** The environment variable that makes the program run a script instead of the app. */
  readonly runAsScriptSwitch: string;
  readonly hostScript: string;
  readonly tokenFile: string;
  readonly extensionIds: ChromeExtensionIds;
  readonly runTool: Platform['runTool'];
  readonly log: AgentBrowserLog;
}

const TOKEN_FILE_VARIABLE = 'ORVANE_AI_CHROME_TOKEN_FILE';
const NOTE =
  'Orvane AI: Chrome Native Messaging host. Written by Orvane AI; rewritten when it starts.';
const TOOL_MS = 10_000;

/** Registers the native messaging host with Chrome, so that our extension may start it. */
export function createNativeHostInstaller(options: NativeHostOptions): NativeHostInstaller {
  const { hostName, runTool, log } = options;
  const paths = nativeHostPaths(options);
  const registry = (...values: string[]) =>
    runTool({ program: REGISTRY_TOOL, arguments: values }, AbortSignal.timeout(TOOL_MS));

  async function registered(key: string): Promise<string | undefined> {
    const output = await registry('query', key, '/ve').catch((error) => {
      // The exit code means that the key does not exist.
      if (typeof Object(error).code === 'number') return '';
      throw error;
    });
    return /\sREG_(?:EXPAND_)?SZ[ \t]+(\S.*?)\s*$/m.exec(output)?.[1];
  }

  return Object.freeze<NativeHostInstaller>({
    async check() {
      if (!paths) return 'unsupported';
      const { manifest, wrapper, registryKey } = paths;
      if (registryKey !== undefined) {
        const path = await registered(registryKey);
        if (path === undefined) return 'missing';
        if (!isSamePath(path, manifest)) return 'stale';
      }
      const text = await readIfPresent(manifest);
      if (text === undefined) return registryKey === undefined ? 'missing' : 'stale';
      if (!manifestMatches(text, manifestOf(wrapper, options))) return 'stale';
      return (await readIfPresent(wrapper)) === wrapperScript(options) ? 'installed' : 'stale';
    },
    async install() {
      if (!paths) return { ok: false, code: 'unsupported-platform' };
      const { manifest, wrapper, registryKey } = paths;
      try {
        await writeFileReplacing(wrapper, wrapperScript(options), 0o700);
        await writeFileReplacing(manifest, serialize(manifestOf(wrapper, options)), 0o644);
        if (registryKey !== undefined) {
          await registry('add', registryKey, '/ve', '/t', 'REG_SZ', '/d', manifest, '/f');
        }
      } catch (error) {
        log('could not install the Native Messaging host', errorClassOf(error));
        return { ok: false, code: 'write-failed' };
      }
      log(`Native Messaging host ${hostName} installed`);
      return { ok: true };
    },
  });
}

/**
 * Compares a path with the one that a console program has printed. The console cannot display all
 * characters, for example of a Chinese user name, so only the part after the last such character is
 * compared.
 */
function isSamePath(printed: string, path: string): boolean {
  const readable = path.replace(/^.*[^ -~]/, '');
  return printed.toLowerCase().endsWith(readable.toLowerCase());
}

interface NativeHostPaths {
  readonly manifest: string;
  readonly wrapper: string;
  readonly registryKey?: string;
}

function nativeHostPaths(options: NativeHostOptions): NativeHostPaths | undefined {
  const { system, hostName, homeDirectory, bridgeDirectory } = options;
  const own = join(bridgeDirectory, 'native-host');
  switch (system) {
    case 'darwin': {
      const chrome = join(homeDirectory, 'Library', 'Application Support', 'Google', 'Chrome');
      const manifest = join(chrome, 'NativeMessagingHosts', `${hostName}.json`);
      return { manifest, wrapper: join(own, `${hostName}.sh`) };
    }
    case 'win32':
      return {
        manifest: join(own, `${hostName}.json`),
        wrapper: join(own, `${hostName}.bat`),
        registryKey: `HKCU\\Software\\Google\\Chrome\\NativeMessagingHosts\\${hostName}`,
      };
    default:
      return undefined;
  }
}

function manifestOf(wrapper: string, { hostName, extensionIds }: NativeHostOptions) {
  const { offline, store } = extensionIds;
  return {
    name: hostName,
    description: 'Orvane AI',
    path: wrapper,
    type: 'stdio',
    allowed_origins: [offline, ...(store ? [store] : [])].map(originOfExtension),
  };
}

function manifestMatches(text: string, expected: ReturnType<typeof manifestOf>): boolean {
  const found = parseJsonObject(text) ?? {};
  const origins = found.allowed_origins;
  return (
    Array.isArray(origins) &&
    found.name === expected.name &&
    found.path === expected.path &&
    found.type === expected.type &&
    origins.length === expected.allowed_origins.length &&
    expected.allowed_origins.every((origin) => origins.includes(origin))
  );
}

/**
 * Returns the script that Chrome starts. An installed script that differs in any character is
 * replaced.
 */
export function wrapperScript(
  options: Pick<
    NativeHostOptions,
    'system' | 'tokenFile' | 'runtimeExecutable' | 'hostScript' | 'runAsScriptSwitch'
  >,
): string {
  const { system, tokenFile, runtimeExecutable, hostScript, runAsScriptSwitch } = options;
  if (system === 'win32') {
    const inBatch = (path: string) => path.replaceAll('%', '%%');
    const lines = [
      '@echo off',
      'chcp 65001 >nul',
      `rem ${NOTE}`,
      `set "${runAsScriptSwitch}=1"`,
      `set "${TOKEN_FILE_VARIABLE}=${inBatch(tokenFile)}"`,
      `"${inBatch(runtimeExecutable)}" "${inBatch(hostScript)}" %*`,
    ];
    return lines.map((line) => `${line}\r\n`).join('');
  }
  const quoted = (path: string) => `'${path.replaceAll("'", "'\\''")}'`;
  const lines = [
    '#!/bin/sh',
    `# ${NOTE}`,
    `${runAsScriptSwitch}=1`,
    `${TOKEN_FILE_VARIABLE}=${quoted(tokenFile)}`,
    `export ${runAsScriptSwitch} ${TOKEN_FILE_VARIABLE}`,
    `exec ${quoted(runtimeExecutable)} ${quoted(hostScript)} "$@"`,
  ];
  return lines.map((line) => `${line}\n`).join('');
}

async function writeFileReplacing(path: string, content: string, mode: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  // Chrome may be running the file, and Windows cannot replace a file that is in use.
  if (process.platform === 'win32') return writeFile(path, content, { mode });
  await writeFileDurably(path, content, mode);
}
