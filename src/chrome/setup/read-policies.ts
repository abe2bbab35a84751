import { join } from 'node:path';
import { errorClassOf } from '../../common/errors.ts';
import { exists } from '../../common/files.ts';
import { parseJsonObject } from '../../common/records.ts';
import type { AgentBrowserLog } from '../../page-automation/index.ts';
import { type Platform, REGISTRY_TOOL, type SystemName } from '../../platform/index.ts';
import type { ChromePolicies } from './policy.ts';

export interface PolicyReaderOptions {
  readonly system: SystemName;
  readonly userName: string;
  readonly runTool: Platform['runTool'];
  readonly log: AgentBrowserLog;
}

const TOOL_MS = 10_000;
const MANAGED_PREFERENCES = '/Library/Managed Preferences';
const REGISTRY_KEYS = [
  'HKEY_CURRENT_USER\\SOFTWARE\\Policies\\Google\\Chrome',
  'HKEY_LOCAL_MACHINE\\SOFTWARE\\Policies\\Google\\Chrome',
];

/**
 * Reads the company's policies for Chrome. Policies for the whole computer override those for the
 * user.
 */
export async function readChromePolicies(options: PolicyReaderOptions): Promise<ChromePolicies> {
  const { system, userName } = options;
  const read =
    system === 'darwin'
      ? [userName, ''].map((folder) => readManagedFile(folder, options))
      : system === 'win32'
        ? REGISTRY_KEYS.map((key) => readRegistry(key, options))
        : [];
  return Object.assign({}, ...(await Promise.all(read)));
}

async function readManagedFile(
  folder: string,
  { runTool, log }: PolicyReaderOptions,
): Promise<ChromePolicies> {
  const path = join(MANAGED_PREFERENCES, folder, 'com.google.Chrome.plist');
  try {
    if (!(await exists(path))) return {};
    const values = ['-convert', 'json', '-o', '-', '--', path];
    const tool = { program: '/usr/bin/plutil', arguments: values };
    return parseJsonObject(await runTool(tool, AbortSignal.timeout(TOOL_MS))) ?? {};
  } catch (error) {
    log('could not read the managed Chrome policies', errorClassOf(error));
    return {};
  }
}

async function readRegistry(
  key: string,
  { runTool }: PolicyReaderOptions,
): Promise<ChromePolicies> {
  const tool = { program: REGISTRY_TOOL, arguments: ['query', key, '/s'] };
  // Without policies, the key does not exist.
  const output = await runTool(tool, AbortSignal.timeout(TOOL_MS)).catch(() => '');
  return parseRegQuery(output, key);
}

const VALUE_LINE = /^\s+(.+?)\s{2,}(REG_\w+)(?:\s{2,}(.*))?$/;

/** Parses the output of "reg query". In the registry, a list is a subkey with numbered entries. */
export function parseRegQuery(output: string, rootKey: string): ChromePolicies {
  const policies = new Map<string, unknown>();
  const lists = new Map<string, Map<number, string>>();
  const root = rootKey.toLowerCase();
  /** Null for the root key, undefined for a key that is not read. */
  let list: string | null | undefined;

  for (const line of output.split('\n').map((each) => each.trimEnd())) {
    if (/^\S/.test(line)) {
      const name = line.slice(root.length + 1);
      const isBelow = line.toLowerCase().startsWith(`${root}\\`) && !name.includes('\\');
      list = line.toLowerCase() === root ? null : isBelow ? name : undefined;
      continue;
    }
    const [, name = '', type = '', data = ''] = VALUE_LINE.exec(line) ?? [];
    if (!name || list === undefined) continue;
    const value = ['REG_DWORD', 'REG_QWORD'].includes(type) ? Number.parseInt(data, 16) : data;
    if (list === null) {
      policies.set(name, value);
    } else if (/^\d+$/.test(name) && typeof value === 'string') {
      lists.set(list, (lists.get(list) ?? new Map()).set(Number(name), value));
    }
  }
  for (const [name, entries] of lists) {
    const sorted = [...entries].toSorted(([one], [other]) => one - other);
    policies.set(
      name,
      sorted.map(([, text]) => text),
    );
  }
  return Object.fromEntries(policies);
}
