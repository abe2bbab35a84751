// How long a person waits for a long list of cloud files, from the server's answer to their page.
import { issueAccessToken } from '../peers/common/access-token.ts';
import { findPerson } from '../peers/common/people.ts';
import { startWork } from '../tests/support/work.ts';
import { median, say } from './say.ts';

const ROUNDS = 5;
const NODES = 50_000;

export async function measureLibrary(): Promise<void> {
  const endings: (() => unknown)[] = [];
  const owner = {
    after: (end: () => unknown) => void endings.push(end),
    diagnostic: console.error,
  };
  try {
    const { person, appServer } = await startWork(owner);
    const mine = appServer.files.myFiles('mei');
    for (let index = 0; index < NODES; index += 1) mine.addFolder(`Report ${index}`);
    const mei = findPerson('mei');
    if (!mei) throw new Error('Nobody has the files.');
    const headers = { authorization: `Bearer ${issueAccessToken(mei, 600)}` };
    const address = `${appServer.origin}/s/juniper/api/my-files`;
    const alone: number[] = [];
    const ours: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      const began = performance.now();
      const answer = await fetch(address, { headers });
      JSON.stringify(await answer.json());
      alone.push(performance.now() - began);
      ours.push(Number(await person.evaluate(LIST)));
    }
    const yardstick = `at most 2 times; a bare program that reads and writes it needs ${Math.round(median(alone))} ms`;
    const times = (median(ours) / median(alone)).toFixed(1);
    say(`list of ${NODES} files`, `${Math.round(median(ours))} ms, ${times} times`, yardstick);
  } finally {
    for (const end of endings) await end();
  }
}

const LIST = `(async () => {
  const began = performance.now();
  const { listing } = await ravkMyFiles.list();
  if (listing.nodes.length !== ${NODES}) throw new Error('Some are missing.');
  return performance.now() - began;
})()`;

if (import.meta.main) await measureLibrary();
