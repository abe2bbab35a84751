import { createHash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { delayed, inChunks, stalled, throttled, truncated, unavailable } from '../common/faults.ts';
import { type StandIn, type StandInResponse, startStandIn } from '../common/stand-in.ts';

/**
 * The object storage's stand-in, which keeps the contents of cloud files. The app server returns
 * its addresses, which expire. `node peers/object-storage/main.ts` starts it alone, on port 3002.
 */
export const OBJECT_STORAGE_NAME = 'orvane-storage';
export const OBJECT_STORAGE_PORT = 3002;
export type ObjectStorage = StandIn<keyof typeof SCENARIOS>;

const PUT = 'PUT /objects/:key';
const GET = 'GET /objects/:key';

const expired = refusal(403, 'AccessDenied');

const SCENARIOS = {
  'upload-slow': {
    about: 'an upload takes at least two seconds',
    on: PUT,
    take: throttled(20),
    response: delayed(2000),
  },
  'upload-stalled': { about: 'an upload gets no response', on: PUT, response: 'silence' },
  'upload-expired': { about: 'the address for a file has expired', on: PUT, response: expired },
  'upload-moved': {
    about: 'an upload is redirected',
    on: PUT,
    response: { status: 307, headers: { location: '/objects/elsewhere' } },
  },
  'download-slow': {
    about: 'a download takes several seconds',
    on: GET,
    response: inChunks(20, 150),
  },
  'download-stalled': { about: 'a download stops halfway', on: GET, response: stalled },
  'download-cut': { about: 'a download is cut off in the middle', on: GET, response: truncated },
  'download-altered': {
    about: 'a download has one changed byte',
    on: GET,
    response: changed((bytes) => bytes.with(0, (bytes[0] ?? 0) ^ 1)),
  },
  'download-longer': {
    about: 'a download has an additional byte',
    on: GET,
    response: changed((bytes) => Buffer.concat([bytes, Buffer.alloc(1)])),
  },
  'download-expired': { about: 'the address of a file has expired', on: GET, response: expired },
  'download-moved': {
    about: 'a download is redirected',
    on: GET,
    response: (_real: StandInResponse, { path }: { readonly path: string }): StandInResponse => ({
      status: 302,
      headers: { location: `${path}&moved` },
    }),
  },
  unavailable: { about: 'every request fails', on: '*', response: unavailable },
} as const;

export function startObjectStorage({ port }: { readonly port?: number } = {}) {
  const objects = new Map<string, Uint8Array>();
  return startStandIn({
    name: OBJECT_STORAGE_NAME,
    port,
    scenarios: SCENARIOS,
    routes: {
      [PUT]: async ({ path, parameters: { key = '' }, headers, content }) => {
        if (isExpired(path)) return expired;
        if (objects.has(key)) return refusal(409, 'FileAlreadyExists');
        const bytes = await buffer(content);
        if (String(bytes.length) !== headers['content-length'])
          return refusal(400, 'IncompleteBody');
        objects.set(key, bytes);
        return {};
      },
      [GET]: ({ path, parameters: { key = '' } }) => {
        if (isExpired(path)) return expired;
        const bytes = objects.get(key);
        return bytes ? { body: bytes, headers: lengthOf(bytes) } : refusal(404, 'NoSuchKey');
      },
      /** The app server uses this to check whether a file was uploaded. */
      'HEAD /objects/:key': ({ parameters: { key = '' } }) => {
        const bytes = objects.get(key);
        if (!bytes) return { status: 404 };
        const digest = createHash('sha256').update(bytes).digest('hex');
        return { headers: { ...lengthOf(bytes), etag: digest } };
      },
    },
  });
}

function isExpired(path: string): boolean {
  const { searchParams } = new URL(path, 'http://storage');
  return Number(searchParams.get('expires')) < Date.now();
}

function refusal(status: number, code: string): StandInResponse {
  return {
    status,
    headers: { 'content-type': 'application/xml' },
    body: `<?xml version="1.0"?><Error><Code>${code}</Code></Error>`,
  };
}

function lengthOf({ length }: Uint8Array) {
  return { 'content-length': String(length) };
}

function changed(change: (bytes: Uint8Array) => Uint8Array) {
  return (real: StandInResponse): StandInResponse => {
    if (!(real.body instanceof Uint8Array)) return real;
    const body = change(real.body);
    return { ...real, headers: lengthOf(body), body };
  };
}

if (import.meta.main) {
  const { origin } = await startObjectStorage({ port: OBJECT_STORAGE_PORT });
  console.log(`Object storage on ${origin}`);
}
