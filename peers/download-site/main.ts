import { createHash } from 'node:crypto';
import { inChunks } from '../common/faults.ts';
import { type StandIn, type StandInResponse, startStandIn } from '../common/stand-in.ts';

/**
 * The download site's stand-in. `node peers/download-site/main.ts` starts it alone, on port 3600.
 */
export const DOWNLOAD_SITE_NAME = 'orvane-download-site';

export interface DownloadSite extends StandIn<keyof typeof SCENARIOS> {
  /**
   * Sets the version that the update policy offers from now on. Every version has a feed and files.
   */
  offer(version: string, options?: { readonly paused?: boolean }): void;
}

const POLICY = 'GET /policy.json';
const FILE = 'GET /:directory/:file';

const SCENARIOS = {
  moved: {
    about: 'the policy is redirected',
    on: POLICY,
    response: { status: 302, headers: { location: '/latest/policy.json' } },
  },
  'slow-policy': { about: 'the policy gets no response', on: POLICY, response: 'silence' },
  'slow-download': {
    about: 'every download takes several seconds',
    on: FILE,
    response: inChunks(20, 150),
  },
  'busy-download': {
    about: 'every download arrives in a thousand small pieces',
    on: FILE,
    response: inChunks(1000, 5),
  },
  damaged: {
    about: 'downloads have one changed byte',
    on: FILE,
    response: (real: StandInResponse): StandInResponse =>
      typeof real.body === 'string' ? { ...real, body: `?${real.body.slice(1)}` } : real,
  },
  unavailable: { about: 'every request fails', on: '*', response: { status: 503, body: '' } },
} as const;

export async function startDownloadSite({
  port,
}: {
  readonly port?: number;
} = {}): Promise<DownloadSite> {
  let offered = { version: '0.2.0', paused: false };
  const site = await startStandIn({
    name: DOWNLOAD_SITE_NAME,
    port,
    routes: {
      [POLICY]: () => ({ body: { mac: offered, win: offered } }),
      'GET /v:version/latest.yml': ({ parameters }) => feed(parameters.version, 'win-x64.exe'),
      'GET /v:version/latest-mac.yml': ({ parameters }) => feed(parameters.version, 'mac.zip'),
      [FILE]: ({ parameters: { file = '' } }) => ({
        headers: { 'content-type': 'application/octet-stream' },
        body: contentOf(file),
      }),
    },
    scenarios: SCENARIOS,
  });
  return Object.freeze({
    ...site,
    offer(version: string, { paused = false } = {}) {
      offered = { version, paused };
    },
  });
}

/** Returns an update feed. The user name and the query in its address must never be logged. */
function feed(version = '', ending: string): StandInResponse {
  const file = `Orvane-AI-${version}-${ending}`;
  const content = contentOf(file);
  const sha512 = createHash('sha512').update(content).digest('base64');
  return {
    headers: { 'content-type': 'text/yaml' },
    body: `version: ${version}
files:
  - url: ${file}.blockmap
    sha512: ${sha512}
    size: 1
  - url: ${file}?signature=hush
    sha512: ${sha512}
    size: ${content.length}
path: ${file}
`,
  };
}

/** Returns a different content for each file name, in place of an installer. */
function contentOf(file: string): string {
  return `${file}\n`.repeat(4000);
}

if (import.meta.main) {
  const { origin } = await startDownloadSite({ port: 3600 });
  console.log(`Download site on ${origin}`);
}
