import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PermissionRequest } from '../platform/index.ts';
import { canGrantWindowPermission } from './window-security.ts';

test("grants only the harness's page permissions, and only those that it needs", () => {
  const harness = { address: 'http://127.0.0.1:43130/a', mainFrame: true, mediaTypes: undefined };
  const cases: readonly (readonly [PermissionRequest, boolean])[] = [
    [{ ...harness, permission: 'notifications' }, true],
    [{ ...harness, permission: 'clipboard-write' }, true],
    [{ ...harness, permission: 'other' }, false],
    [{ ...harness, permission: 'notifications', mainFrame: false }, false],
    [{ ...harness, permission: 'notifications', address: 'file:///app/splash.html' }, false],
    [{ ...harness, permission: 'notifications', address: undefined }, false],
    [{ ...harness, permission: 'media', mediaTypes: ['audio'] }, true],
    [{ ...harness, permission: 'media', mediaTypes: ['audio', 'video'] }, false],
    [{ ...harness, permission: 'media', mediaTypes: [] }, false],
    [{ ...harness, permission: 'media' }, false],
  ];
  for (const [question, granted] of cases) {
    assert.equal(canGrantWindowPermission(question), granted, JSON.stringify(question));
  }
});
