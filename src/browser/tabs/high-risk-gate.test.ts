import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HighRiskConfirmations, type WriteTarget } from '../../page-automation/index.ts';
import type { AgentTab } from './agent-tab.ts';
import { createHighRiskGate } from './high-risk-gate.ts';

test('asks about the form of a button, unless the click only opens a file dialog', async () => {
  const gate = createHighRiskGate({
    siteRules: undefined,
    highRisk: undefined,
    confirmations: new HighRiskConfirmations(),
    log() {},
  });
  const tab = { sessionId: 's' } as AgentTab;
  const write = { tab, action: 'click', args: {}, host: 'shop.test' } as const;
  const upload = { ...write, opensFileDialog: true };
  const button: WriteTarget = {
    identity: 'l 1',
    role: 'button',
    name: 'Attach',
    nameForAgent: 'Attach',
    text: 'Attach',
    password: false,
    submitsForm: true,
    submitter: 'Attach',
    control: '',
    field: false,
  };
  assert.deepEqual((await gate.request(write, button))?.reasons, [{ kind: 'form-submit' }]);
  assert.equal(await gate.request(upload, button), undefined);
  const pay = { ...button, name: '付款' };
  assert.equal((await gate.request(upload, pay))?.reasons[0]?.kind, 'keyword');
});
