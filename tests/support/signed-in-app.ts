import assert from 'node:assert/strict';
import { join } from 'node:path';
import { readLaunches, setScenarios } from '../../peers/harness/control.ts';
import type { Launch } from '../../peers/harness/home.ts';
import { prepareApp, type TestedApp, type TestLifetime } from './app.ts';
import { signedInData } from './signed-in-data.ts';

/** An app with somebody at work in it, and the harness behind their page. */
export interface SignedInApp extends TestedApp {
  /** The harness's latest start. */
  launch(): Launch;
  /** What the harness does from its next start on: scenarios of the stand-in. */
  harnessPlays(scenarios: string): void;
}

/** A text that stands on the harness's page alone. */
export const SIGNED_IN_TEXT = 'Juniper Works';

/**
 * Mei at work, within three seconds: her data are a copy, so nobody has to sign in. Features of one
 * subject share such an app, as subtests of one test; only what starts, ends or breaks it needs its own.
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
