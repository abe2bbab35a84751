import assert from 'node:assert/strict';
import {
  createAgentClipboards,
  createHighRiskSettingsStore,
  createSiteRuleStore,
} from '../page-automation/index.ts';
import { type ChromeBrowserServiceOptions, createChromeBrowserService } from './browser-service.ts';

/** Creates the service for a user who has chosen Chrome and changed no settings. */
export function createTestService(
  options: Pick<ChromeBrowserServiceOptions, 'bridge'> & Partial<ChromeBrowserServiceOptions>,
) {
  const signedOutOptions = { directory: '/nowhere', owner: () => undefined, log() {} };
  return createChromeBrowserService({
    choice: { get: async () => ({ browser: 'chrome' }), onChange: () => () => {} },
    siteRules: createSiteRuleStore(signedOutOptions),
    highRisk: createHighRiskSettingsStore(signedOutOptions),
    clipboards: createAgentClipboards(() => {}),
    signedIn: () => false,
    display: { theme: () => 'light', locale: () => 'zh', reveal() {} },
    look: { choose: async () => {}, describe: async () => assert.fail('Nobody looked.') },
    protectedUrls: () => [],
    log() {},
    ...options,
  });
}
