// Measures how long the agent needs to read a large page, against the browser alone.
import type { PageAction } from '../src/page-automation/actions/page-host.ts';
import { AGENT_SNAPSHOT_ACTIONS } from '../src/page-automation/snapshot/snapshot.ts';
import { AGENT_TABLE_ACTIONS } from '../src/page-automation/tables/table-actions.ts';
import { createTestPages, type TestPage } from '../src/page-automation/test-pages.ts';
import { median, printMeasurement } from './measurements.ts';

const ROUNDS = 9;
const ELEMENTS = 10_000;
const ROWS = 50_000;

export async function measurePages(): Promise<void> {
  const pages = createTestPages();
  try {
    await measureOutline(await pages.open(manyElements()));
    await measureTable(await pages.open(longTable()));
  } finally {
    await pages.end();
  }
}

async function measureOutline(page: TestPage): Promise<void> {
  const tree: PageAction = ({ host, tab, signal }) =>
    host.command(tab, 'Accessibility.getFullAXTree', undefined, signal);
  await page.run(AGENT_SNAPSHOT_ACTIONS.snapshot);
  const [alone, ours]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    alone.push(await timeOf(() => page.run(tree)));
    ours.push(await timeOf(() => page.run(AGENT_SNAPSHOT_ACTIONS.snapshot)));
  }
  const share = `${(median(ours) / median(alone)).toFixed(2)} times its time`;
  printMeasurement(
    `tree of ${ELEMENTS} elements`,
    `${Math.round(median(alone))} ms, browser alone`,
    '',
  );
  printMeasurement(
    'outline of the page',
    `${Math.round(median(ours))} ms, ${share}`,
    'less than 1.25 times',
  );
}

async function measureTable(page: TestPage): Promise<void> {
  // The first call makes the browser lay out the page.
  await page.run(AGENT_TABLE_ACTIONS.list_tables);
  for (const [name, offset] of Object.entries({ first: 0, last: ROWS - 50 })) {
    const time = await timeOf(() => page.run(AGENT_TABLE_ACTIONS.read_table, { offset }));
    printMeasurement(`${name} rows of ${ROWS}`, `${Math.round(time)} ms`, 'less than 5 s');
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/** Returns a list with five elements in each entry. */
function manyElements(): string {
  const entry = (index: number) =>
    `<li><h3>Entry ${index}</h3><p>Said about it</p><a href="/${index}">More</a><button>Buy</button></li>`;
  return `<ul>${Array.from({ length: ELEMENTS / 5 }, (_, index) => entry(index)).join('')}</ul>`;
}

function longTable(): string {
  const row = (index: number) => `<tr><td>${index}<td>Name ${index}<td>${index % 7}<td>open</tr>`;
  const rows = Array.from({ length: ROWS }, (_, index) => row(index)).join('');
  return `<table><tr><th>Number<th>Name<th>Day<th>State</tr>${rows}</table>`;
}
