import { execFile } from 'node:child_process';
import { BlockList, isIP } from 'node:net';
import type { SystemName } from '../platform.ts';

/** Addresses of the proxies, such as "http://host:port", by the scheme of the requested address. */
export interface ProxySettings {
  readonly http: string | undefined;
  readonly https: string | undefined;
  /** Hosts that are reached directly: "a.test", "*.test", "10.0.0.0/8", "192.168.*", "<local>". */
  readonly direct: readonly string[];
}

/**
 * Returns the proxy for an address, or undefined. This computer itself is always reached directly.
 */
export function proxyFor(address: URL, settings: ProxySettings): string | undefined {
  const host = address.hostname.replace(/^\[|\]$/g, '');
  const direct = ['localhost', '*.localhost', '127.0.0.0/8', '::1', ...settings.direct];
  if (direct.some((entry) => matches(host, entry.trim().toLowerCase()))) return undefined;
  return address.protocol === 'https:' ? settings.https : settings.http;
}

function matches(host: string, entry: string): boolean {
  if (entry === '<local>') return !host.includes('.') && !isIP(host);
  const [network = '', bits] = entry.split('/');
  if (bits !== undefined) return inNetwork(host, network, Number(bits));
  const pattern = entry.split('*').map(RegExp.escape).join('.*');
  return new RegExp(`^${pattern}$`).test(host);
}

/** Returns whether the host is in the network, which may be abbreviated, as in "169.254/16". */
function inNetwork(host: string, network: string, bits: number): boolean {
  const family = isIP(host);
  const baseAddress =
    family === 4 ? [...network.split('.'), 0, 0, 0].slice(0, 4).join('.') : network;
  if (family === 0 || isIP(baseAddress) !== family) return false;
  const list = new BlockList();
  const type = family === 4 ? 'ipv4' : 'ipv6';
  list.addSubnet(baseAddress, bits, type);
  return list.check(host, type);
}

/**
 * The settings are read again after this time, because the user may change the network while the
 * app runs.
 */
const CACHE_MS = 30_000;

export function createSystemProxy(
  system: SystemName,
  environment: NodeJS.ProcessEnv,
): () => Promise<ProxySettings> {
  let settings: Promise<ProxySettings> | undefined;
  let readAt = 0;
  return () => {
    if (!settings || performance.now() - readAt > CACHE_MS) {
      readAt = performance.now();
      settings = readSystemProxy(system, environment);
    }
    return settings;
  };
}

const SOURCES = {
  darwin: ['scutil', ['--proxy'], parseScutilProxy],
  win32: [
    'reg.exe',
    ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
    parseRegistryProxy,
  ],
  linux: ['gsettings', ['list-recursively', 'org.gnome.system.proxy'], parseGnomeProxy],
} as const;

async function readSystemProxy(
  system: SystemName,
  environment: NodeJS.ProcessEnv,
): Promise<ProxySettings> {
  const named = parseProxyVariables(environment);
  if (named.http || named.https) return named;
  const [program, args, parse] = SOURCES[system];
  return parse(await outputOf(program, args));
}

/**
 * Returns the program's output. Empty if the program is missing, because then the setting does not
 * exist either.
 */
function outputOf(program: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve) => {
    execFile(program, args, { timeout: 2000, windowsHide: true }, (_error, output) =>
      resolve(output),
    );
  });
}

export function parseProxyVariables(environment: NodeJS.ProcessEnv): ProxySettings {
  const variable = (name: string) => environment[name] || environment[name.toUpperCase()];
  const hosts = (variable('no_proxy') ?? '').split(/[\s,]+/).filter(Boolean);
  return {
    http: proxyAddress(variable('http_proxy') ?? variable('all_proxy')),
    https: proxyAddress(variable('https_proxy') ?? variable('all_proxy')),
    // A name also stands for its subdomains.
    direct: hosts.flatMap((host) => {
      const name = host.replace(/^\*?\./, '');
      return isIP(name) || /[/*]/.test(name) ? [name] : [name, `*.${name}`];
    }),
  };
}

export function parseScutilProxy(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.+)$`, 'm').exec(output)?.[1];
  const proxy = (scheme: 'HTTP' | 'HTTPS') =>
    value(`${scheme}Enable`) === '1'
      ? proxyAddress(`${value(`${scheme}Proxy`)}:${value(`${scheme}Port`)}`)
      : undefined;
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1] ?? '';
  return {
    http: proxy('HTTP'),
    https: proxy('HTTPS'),
    direct: [
      ...Array.from(exceptions.matchAll(/^\s*\d+ : (.+)$/gm), (match) => String(match[1])),
      ...(value('ExcludeSimpleHostnames') === '1' ? ['<local>'] : []),
    ],
  };
}

export function parseRegistryProxy(output: string): ProxySettings {
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm').exec(output)?.[1];
  const server = value('ProxyEnable') === '0x1' ? (value('ProxyServer') ?? '') : '';
  // Either one proxy for all schemes, or "http=a:1;https=b:2".
  const proxy = (scheme: string) =>
    proxyAddress(
      server.includes('=') ? new RegExp(`(?:^|;)${scheme}=([^;]+)`).exec(server)?.[1] : server,
    );
  return {
    http: proxy('http'),
    https: proxy('https'),
    direct: (value('ProxyOverride') ?? '').split(';').filter(Boolean),
  };
}

export function parseGnomeProxy(output: string): ProxySettings {
  const value = (key: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${key} (.+)$`, 'm').exec(output)?.[1] ?? '';
  const text = (key: string) => value(key).replace(/^'|'$/g, '');
  const manual = text(' mode') === 'manual';
  const proxy = (scheme: 'http' | 'https') =>
    manual && text(`.${scheme} host`)
      ? proxyAddress(`${text(`.${scheme} host`)}:${value(`.${scheme} port`)}`)
      : undefined;
  return {
    http: proxy('http'),
    https: proxy('https'),
    direct: Array.from(value(' ignore-hosts').matchAll(/'([^']*)'/g), (match) => String(match[1])),
  };
}

/** Returns undefined for proxies that do not use HTTP, such as SOCKS. */
function proxyAddress(text: string | undefined): string | undefined {
  if (!text) return undefined;
  const address = text.includes('://') ? text : `http://${text}`;
  return /^https?:/i.test(address) && URL.canParse(address) ? address : undefined;
}
