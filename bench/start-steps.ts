// Measures the steps from the start of the app to the agent's painted page. They are read from
// traces that a start leaves anyway, because an observer would slow it down.
import { readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RunningProcess } from '../tests/support/processes.ts';
import { SIGNED_IN_TEXT, type SignedInApp } from '../tests/support/signed-in-app.ts';
import { until } from '../tests/support/until.ts';
import { median, printMeasurement } from './measurements.ts';

const STARTS = 5;
const READY = '[desktop] Harness is ready';
/** The page is not observed until it is painted. */
const PAINT_MS = 1000;
/** Linux counts the start times of processes in hundredths of a second. */
const TICK_MS = 10;

/** Milliseconds since the start of the app's process, in the order of the steps. */
const STEPS = {
  code: 'code is loaded',
  browser: 'browser is spawned',
  harness: 'harness is spawned',
  ready: 'harness is ready',
  request: 'its page is requested',
  response: 'its page has arrived',
  bridge: 'page bridge has run',
  paint: 'its page is painted',
} as const;

type StepTimes = Readonly<Record<keyof typeof STEPS, number>>;

/** The first request of a page for a file waits until the scripts of the page bridge have run. */
const PAGE_TIMES = `(() => {
  const [page] = performance.getEntriesByType('navigation');
  const [file] = performance.getEntriesByType('resource');
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  return [0, page.responseEnd, file?.startTime, paint?.startTime]
    .map((time) => time + performance.timeOrigin);
})()`;

/** Starts and quits the app several times. It must not be running. */
export async function measureStartSteps(app: SignedInApp, browserAlone: number): Promise<void> {
  const starts: StepTimes[] = [];
  for (let start = 0; start < STARTS; start += 1) {
    starts.push(await timeSteps(app));
    await app.quit();
  }
  const wanted: Partial<Record<keyof typeof STEPS, string>> = {
    harness: 'less than 300 ms',
    request: 'less than 50 ms later',
    bridge: 'less than 20 ms later',
    paint: `the browser alone needs ${browserAlone} ms`,
  };
  let previous = 0;
  for (const [step, title] of Object.entries(STEPS) as [keyof typeof STEPS, string][]) {
    const time = Math.round(median(starts.map((times) => times[step])));
    const more = `${time - previous} ms later`;
    printMeasurement(title, `${`${time} ms,`.padEnd(9)}${more}`, wanted[step] ?? '');
    previous = time;
  }
}

async function timeSteps(app: SignedInApp): Promise<StepTimes> {
  const lock = join(app.directory, 'instance.lock');
  // The app creates the file as soon as its code is loaded.
  rmSync(lock);
  const logged = app.log().length;
  const startedAt = Date.now();
  app.start();
  const ready = await until('the harness', () =>
    app
      .log()
      .slice(logged)
      .split('\n')
      .find((line) => line.includes(READY)),
  );
  await sleep(PAINT_MS);
  await app.user.sees(SIGNED_IN_TEXT);
  const pageTimes = Object(await app.user.evaluate(PAGE_TIMES));
  const [request, response, bridge, paint] = pageTimes.map((time: number) => time - startedAt);

  const processes = app.processes();
  const find = (isWanted: (commandLine: string) => boolean) =>
    startTime(processes.find(({ commandLine }) => isWanted(commandLine)));
  const own = find((line) => !line.includes(' --'));
  return {
    code: statSync(lock).birthtimeMs - startedAt,
    browser: find((line) => / --remote-debugging-pipe /.test(line) && !/ --type=/.test(line)) - own,
    harness: find((line) => line.includes('harness-node-entry')) - own,
    ready: Date.parse(ready.slice(1, ready.indexOf(']'))) - startedAt,
    request,
    response,
    bridge,
    paint,
  };
}

/** Returns the start time of the process, in milliseconds since the computer was started. */
function startTime(process: RunningProcess | undefined): number {
  const fields = readFileSync(`/proc/${process?.id}/stat`, 'utf8').split(') ')[1]?.split(' ');
  return Number(fields?.[19]) * TICK_MS;
}
