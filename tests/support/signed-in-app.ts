import assert from 'node:assert/strict';
import { join } from 'node:path';
import { readLaunches, setScenarios } from '../../peers/harness/control.ts';
import type { Launch } from '../../peers/harness/home.ts';
import { prepareApp, type TestedApp, type TestLifetime } from './app.ts';
import { signedInData } from './signed-in-data.ts';

/** A running app with a signed-in user and a harness. */
export interface SignedInApp extends TestedApp {
  /** Returns the latest start of the harness. */
  launch(): Launch;
  /** Sets the scenarios that the stand-in harness plays from its next start on. */
  harnessPlays(scenarios: string): void;
}

/** A text that only the agent's page shows. */
export const SIGNED_IN_TEXT = 'Juniper Works';

/**
 * Starts the app with a copy of the data of Mei, who is signed in. That takes three seconds, so the
 * subtests of one subject share an app. Tests that start, end or break the app need their own.
 */
export async function startSignedInApp(
  test: TestLifetime,
  environment: Readonly<Record<string, string>> = {},
): Promise<SignedInApp> {
  const settings = { STANDIN_SCENARIO: 'record', ...environment };
  const app = await prepareApp(test, settings, await signedInData());
  const home = join(app.directory, 'harness');
  app.start();
  await app.user.sees(SIGNED_IN_TEXT);
  return {
    ...app,
    launch() {
      const launch = readLaunches(home).at(-1);
      assert.ok(launch);
      return launch;
    },
    harnessPlays: (scenarios) => setScenarios(home, `record ${scenarios}`),
  };
}
