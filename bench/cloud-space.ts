// Measures the channels: the memory for a large download, the delay of a notice, and replies that
// were written to slow the app down. The app's code runs in a separate process, so that only its
// memory counts.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AppServer, startAppServer } from '../peers/app-server/main.ts';
import { issueAccessToken } from '../peers/common/access-token.ts';
import { findTestUser } from '../peers/common/test-users.ts';
import { createCloudSpaceAttachments } from '../src/cloud-space/attachments/attachments.ts';
import { createTempFolder } from '../src/cloud-space/attachments/temp-folder.ts';
import { createCloudSpaceRealtime } from '../src/cloud-space/live/realtime.ts';
import { createCloudSpaceService } from '../src/cloud-space/service.ts';
import { referencedPathCandidates } from '../src/cloud-space/session-files/reply-paths.ts';
import { createNetworkFetch } from '../src/platform/desktop/network-fetch.ts';
import { median, printMeasurement } from './measurements.ts';

const MIB = 1024 * 1024;
const FILE_MIB = 100;
/** A first download warms the process up. */
const FIRST_MIB = 20;
const ROUNDS = 7;
const REPLY_LENGTH = 200_000;
const ORDINARY = 'See [the plan](docs/plan.md), or `src/start.ts:12:3` for how it begins. ';
const HOSTILE = ['[', '[a](', '[a](   ', '[a](<', '[a](b "'];

export async function measureCloudSpace(): Promise<void> {
  measureReplies();
  const server = await startAppServer();
  try {
    const [first, large] = [FIRST_MIB, FILE_MIB].map((size) => {
      const file = { fileName: 'film.mov', mimeType: '', content: new Uint8Array(size * MIB) };
      return server.cloudSpace.team('juniper').addFile(file).id;
    });
    const app = fork(import.meta.filename, ['app', server.origin, first ?? '', large ?? '']);
    const [memoryMib] = (await once(app, 'message')) as [number];
    const memory = `${Math.round(memoryMib)} MiB more memory than ${FIRST_MIB}`;
    printMeasurement(`download of ${FILE_MIB} MiB`, memory, 'little or none');
    await measureNotices(server);
  } finally {
    await server.stop();
  }
}

function measureReplies(): void {
  const timed = (piece: string) => {
    const reply = piece.repeat(REPLY_LENGTH / piece.length);
    const times = Array.from({ length: ROUNDS }, () => {
      const began = performance.now();
      referencedPathCandidates(reply);
      return performance.now() - began;
    });
    return median(times);
  };
  const ordinary = timed(ORDINARY);
  const slowest = Math.max(...HOSTILE.map(timed));
  const figure = `${slowest.toFixed(1)} ms for hostile replies`;
  printMeasurement(
    'finding files in a reply',
    figure,
    `at most twice the ${ordinary.toFixed(1)} ms for an ordinary one`,
  );
}

async function measureNotices({ origin, cloudSpace }: AppServer): Promise<void> {
  const access = accessTo(origin);
  const service = createCloudSpaceService(access);
  const realtime = createCloudSpaceRealtime({
    access,
    service,
    attention: { async refresh() {}, revalidate() {}, clear() {} },
    onWorkspaceChanged() {},
    onConnected() {},
    log: console.error,
  });
  const next = () =>
    new Promise<void>((resolve) => {
      const stop = realtime.subscribe(() => {
        stop();
        resolve();
      });
    });
  const opened = next();
  realtime.start();
  await opened;
  realtime.setFocus({ channelId: 'c1' });

  const alone: number[] = [];
  const noticed: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const began = performance.now();
    await service.messages('c1');
    const responded = performance.now();
    const notice = next();
    cloudSpace.team('juniper').notices.send('channel.messages', { channelId: 'c1' });
    await notice;
    alone.push(responded - began);
    noticed.push(performance.now() - responded);
  }
  realtime.stop();
  const figure = `${Math.round(median(noticed))} ms to the page`;
  printMeasurement(
    'notice of a new message',
    figure,
    `250 ms more than the ${Math.round(median(alone))} ms of the request alone`,
  );
}

function accessTo(appOrigin: string) {
  const request = createNetworkFetch(async () => ({
    http: undefined,
    https: undefined,
    direct: [],
  }));
  const mei = findTestUser('mei');
  const token = mei ? issueAccessToken(mei, 3600) : null;
  return {
    appOrigin,
    request,
    session: {
      getState: () => ({
        status: 'signed-in' as const,
        user: { id: 'mei' },
        workspaceSlug: 'juniper',
        workspaceName: 'Juniper Works',
        organizationName: undefined,
        signal: new AbortController().signal,
      }),
      getAccessToken: async () => token,
      refreshAccessToken: async () => token,
    },
  };
}

async function runApp(origin: string, first: string, large: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-bench-cloud-space-'));
  const attachments = createCloudSpaceAttachments({
    access: accessTo(origin),
    tempFolder: createTempFolder(join(folder, 'temp')),
    markOrigin: async () => {},
    log: console.error,
  });
  const download = async (id: string) => {
    const { kind } = await attachments.downloadAttachment(id, { targetDir: folder });
    if (kind !== 'ok') throw new Error(`A download has ${kind}.`);
  };
  await download(first);
  const memory = () => process.resourceUsage().maxRSS / 1024;
  const before = memory();
  await download(large);
  const grown = memory() - before;
  rmSync(folder, { recursive: true });
  process.send?.(grown, () => process.exit());
}

if (import.meta.main) {
  const [role, origin = '', first = '', large = ''] = process.argv.slice(2);
  if (role === 'app') await runApp(origin, first, large);
}
