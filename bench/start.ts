// Measures how long the user waits for the window and for the agent's page, and until the app has
// quit.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestedApp } from '../tests/support/app.ts';
import { SIGNED_IN_TEXT, startSignedInApp } from '../tests/support/signed-in-app.ts';
import { startPaintServer } from './first-paint.ts';
import { median, printMeasurement } from './measurements.ts';
import { measureStartSteps } from './start-steps.ts';

const UNAVAILABLE_MS = 1000;

/**
 * Returns the time of the page's first paint in milliseconds since 1970, or undefined before that.
 */
const FIRST_PAINT = `(() => {
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return paint && performance.timeOrigin + paint.startTime;
})()`;

export async function measureStart(): Promise<void> {
  const browserAlone = await timeBrowserAlone();
  const endings: (() => unknown)[] = [];
  const owner = {
    after: (end: () => unknown) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    const app = await startSignedInApp(owner, { STANDIN_SCENARIO: 'ignore-sigterm' });
    if (process.platform === 'linux') {
      printMeasurement('memory of the app itself', `${memoryOf(app)} MB`, 'less than 60 MB');
    }
    const startedAt = Date.now();
    await app.quit();
    printMeasurement(
      'quit, agent does not exit',
      `${Date.now() - startedAt} ms`,
      'less than 5000 ms',
    );

    app.harnessPlays('');
    if (process.platform === 'linux') await measureStartSteps(app, browserAlone);

    app.harnessPlays(`unavailable=${UNAVAILABLE_MS}`);
    await start(app);
    // The stand-in is unavailable for this long after its launch line.
    const noticed = between(app.log(), 'announced its endpoint', 'Harness is ready');
    printMeasurement(
      'agent responds to ready',
      `${noticed - UNAVAILABLE_MS} ms`,
      'less than 200 ms',
    );
    await app.quit();

    app.harnessPlays('');
    await start(app);
    const ordinary = maintenanceTime(app);
    await app.quit();

    fillFolder(join(app.directory, 'harness', 'older'), 10_000);
    const healthy = await start(app);
    const more = `${maintenanceTime(app) - ordinary} ms more than the ${ordinary} ms without`;
    printMeasurement('home with 10,000 files', more, 'less than 50 ms');
    const alone = `the browser alone needs ${browserAlone} ms`;
    printMeasurement('start to the window', `${healthy.window} ms`, alone);
    printMeasurement('start to the agent’s page', `${healthy.agentPage} ms`, alone);
    await app.quit();

    for (const server of [app.authServer, app.appServer, app.gateway]) server.play('silent');
    const silent = await start(app);
    printMeasurement(
      'window, servers hang',
      `${silent.window} ms`,
      `${healthy.window} ms with healthy ones`,
    );
  } finally {
    for (const end of endings) await end();
  }
}

async function timeBrowserAlone(): Promise<number> {
  const server = await startPaintServer();
  try {
    const times: number[] = [];
    for (let round = 0; round < 5; round += 1) times.push(await server.timeBrowserAlone());
    return Math.round(median(times));
  } finally {
    server.stop();
  }
}

/** Returns the private memory of the app's own process in megabytes. */
function memoryOf(app: TestedApp): number {
  const root = dirname(import.meta.dirname);
  const own = app.processes().find(({ commandLine }) => commandLine.trim().endsWith(` ${root}`));
  const rollup = readFileSync(`/proc/${own?.id}/smaps_rollup`, 'utf8');
  const figures = [...rollup.matchAll(/^Private_\w+:\s+(\d+)/gm)];
  return Math.round(figures.reduce((sum, [, kilobytes]) => sum + Number(kilobytes), 0) / 1024);
}

/** Returns how long the maintenance of the agent's home takes during a start. */
function maintenanceTime(app: TestedApp): number {
  return between(app.log(), 'starting profile maintenance', '[desktop] launch directory');
}

/** Returns the milliseconds between the last occurrences of two log lines. */
function between(log: string, from: string, to: string): number {
  const timeOf = (words: string) => {
    const line = log.split('\n').findLast((entry) => entry.includes(words)) ?? '';
    return Date.parse(line.slice(1, line.indexOf(']')));
  };
  return timeOf(to) - timeOf(from);
}

function fillFolder(folder: string, files: number): void {
  mkdirSync(folder);
  for (let file = 0; file < files; file += 1) writeFileSync(join(folder, String(file)), '');
}

/** Returns the milliseconds from the start to the first painted page, and to the agent's page. */
async function start(app: TestedApp) {
  const began = Date.now();
  app.start();
  let window: number | undefined;
  while (window === undefined) {
    const painted = await app.user.evaluate(FIRST_PAINT).catch(() => undefined);
    if (typeof painted === 'number') window = Math.round(painted) - began;
  }
  await app.user.sees(SIGNED_IN_TEXT);
  const painted = await app.user.evaluate(FIRST_PAINT);
  return { window, agentPage: Math.round(Number(painted)) - began };
}
