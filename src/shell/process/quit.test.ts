import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Application, Cancellable } from '../../platform/index.ts';
import type { AppServices } from '../app-services.ts';
import { createTestCoreServices } from '../test-core-services.ts';
import { installQuitSequence } from './quit.ts';

test('closes the window at once on a quit, and ends the app when everything has stopped', async () => {
  const happened: string[] = [];
  const agent = Promise.withResolvers<void>();
  const closed = Promise.withResolvers<void>();
  let request: (event: Cancellable) => void = () => {};
  const application: Partial<Application> = {
    onQuitRequested(listener) {
      request = listener;
      return () => {};
    },
    quit: closed.resolve,
  };
  const window = { current: { close: () => happened.push('window closed') } };
  const core = createTestCoreServices({ application });
  core.quitSteps.parallel.push(() => agent.promise);
  installQuitSequence({
    ...core,
    logFile: { flush: async () => {} },
    window,
  } as unknown as AppServices);

  const preventDefault = () => happened.push('held back');
  request({ preventDefault });
  request({ preventDefault });
  assert.deepEqual(happened, ['held back', 'window closed', 'held back']);
  agent.resolve();
  await closed.promise;
  request({ preventDefault });
  assert.equal(happened.length, 3);
});
