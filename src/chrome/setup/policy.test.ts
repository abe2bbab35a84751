import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ChromePolicies, evaluateChromePolicy } from './policy.ts';
import { parseRegQuery } from './read-policies.ts';

const OFFLINE = 'a'.repeat(32);
const STORE = 'b'.repeat(32);

test('names the company policies that block the extension or the native messaging host', () => {
  const cases: readonly (readonly [ChromePolicies, ...found: string[]])[] = [
    [{}],
    [{ ExtensionInstallBlocklist: ['*'] }, 'ExtensionInstallBlocklist'],
    [{ ExtensionInstallBlocklist: ['*'], ExtensionInstallAllowlist: [OFFLINE] }],
    [{ ExtensionSettings: '{"*":{"installation_mode":"blocked"}}' }, 'ExtensionSettings'],
    [
      {
        ExtensionSettings: {
          '*': { installation_mode: 'blocked' },
          [OFFLINE]: { installation_mode: 'allowed' },
        },
      },
    ],
    [{ ExtensionSettings: 'not JSON' }],
    [{ DeveloperToolsAvailability: 2 }, 'DeveloperToolsAvailability'],
    [{ DeveloperToolsAvailability: 2, ExtensionDeveloperModeSettings: 0 }],
    [{ ExtensionAllowedTypes: ['theme'] }, 'ExtensionAllowedTypes'],
    [{ NativeMessagingUserLevelHosts: false }, 'NativeMessagingUserLevelHosts'],
    [{ NativeMessagingBlocklist: ['*'], NativeMessagingAllowlist: ['host'] }],
  ];
  for (const [policies, ...found] of cases) {
    const findings = evaluateChromePolicy(policies, {
      extensionIds: { offline: OFFLINE },
      hostName: 'host',
    });
    assert.deepEqual(
      findings.map(({ policy }) => policy),
      found,
    );
  }
  const onlyTheStores = { extensionIds: { offline: OFFLINE, store: STORE }, hostName: 'host' };
  assert.deepEqual(evaluateChromePolicy({ DeveloperToolsAvailability: 2 }, onlyTheStores), []);
});

test('parses the registry’s output, with lists in order', () => {
  const root = 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Policies\\Google\\Chrome';
  const output = [
    '',
    root,
    '    DeveloperToolsAvailability    REG_DWORD    0x2',
    '    Empty    REG_SZ',
    '',
    `${root.toUpperCase()}\\ExtensionInstallBlocklist`,
    '    2    REG_SZ    second one',
    '    1    REG_SZ    first',
    '    a    REG_SZ    ignored',
    `${root}\\Deep\\Down`,
    '    1    REG_SZ    ignored',
  ].join('\r\n');
  assert.deepEqual(parseRegQuery(output, root), {
    DeveloperToolsAvailability: 2,
    Empty: '',
    ExtensionInstallBlocklist: ['first', 'second one'],
  });
});
