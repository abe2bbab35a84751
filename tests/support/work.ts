import assert from 'node:assert/strict';
import { join } from 'node:path';
import { playScenarios, readLaunches } from '../../peers/harness/control.ts';
import type { Launch } from '../../peers/harness/home.ts';
import { type Owner, prepareApp, type TestedApp } from './app.ts';
import { signedInData } from './signed-in.ts';

/** An app with somebody at work in it, and the harness behind their page. */
export interface Work extends TestedApp {
  /** The harness's latest start. */
  launch(): Launch;
  /** What the harness does from its next start on: scenarios of the stand-in. */
  harnessPlays(scenarios: string): void;
}

/** A text that stands on the harness's page alone. */
export const AT_WORK = 'Juniper Works';

/**
 * Mei at work, within three seconds: her data are a copy, so nobody has to sign in. Features of one
 * subject share such an app, as subtests of one test; only what starts, ends or breaks it needs its own.
 */
export async function startWork(
  test: Owner,
  environment: Readonly<Record<string, string>> = {},
): Promise<Work> {
  const settings = { STANDIN_SCENARIO: 'record', ...environment };
  const app = await prepareApp(test, settings, await signedInData());
  const home = join(app.directory, 'harness');
  app.start();
  await app.person.sees(AT_WORK);
  return {
    ...app,
    launch() {
      const launch = readLaunches(home).at(-1);
      assert.ok(launch);
      return launch;
    },
    harnessPlays: (scenarios) => playScenarios(home, `record ${scenarios}`),
  };
}
