import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseAutomationNotifyLine, parseQuestionNotifyLine } from './notification-lines.ts';
import { AUTOMATION_NOTIFY_PREFIX, QUESTION_NOTIFY_PREFIX } from './wire.ts';

const automation = (value: object) =>
  parseAutomationNotifyLine(AUTOMATION_NOTIFY_PREFIX + JSON.stringify(value));
const question = (value: object) =>
  parseQuestionNotifyLine(QUESTION_NOTIFY_PREFIX + JSON.stringify(value));

const task = { outcome: 'succeeded', title: 'Daily report', sessionId: 'session-task-a_1-B' };
const virtual = { ...task, sessionId: 'automation-1' };

test('parses notifications about automations, and refuses malformed ones', () => {
  assert.deepEqual(automation({ ...task, color: 'red' }), task);
  assert.deepEqual(automation({ ...task, title: `\n a\tb${'\0'.repeat(195)}` }), {
    ...task,
    title: 'a b',
  });
  for (const valid of [
    { ...virtual, outcome: 'failed' },
    { ...virtual, outcome: 'missing-config', title: '' },
    { ...virtual, outcome: 'skipped', reason: 'create_failed' },
  ]) {
    assert.deepEqual(automation(valid), valid);
  }
  for (const invalid of [
    [],
    { ...task, outcome: 'done' },
    { ...task, title: 'x'.repeat(201) },
    { ...task, sessionId: `session-task-${'x'.repeat(161)}` },
    { ...task, sessionId: 'session-task-a\n' },
    { ...task, reason: null },
    { ...task, outcome: 'skipped' },
    { ...task, outcome: 'skipped', reason: 'toString' },
    virtual,
    { ...virtual, outcome: 'approval' },
  ]) {
    assert.equal(automation(invalid), 'malformed', JSON.stringify(invalid));
  }
});

test('parses notifications about questions, and refuses malformed ones', () => {
  for (const valid of [
    { sessionId: 'a' },
    { sessionId: 'a'.repeat(200), requestId: 'r-1', kind: 'completed' },
    { sessionId: 'a', via: 'feishu', kind: 'approval' },
  ]) {
    assert.deepEqual(question({ ...valid, color: 'red' }), valid);
  }
  for (const invalid of [
    {},
    { sessionId: '-a' },
    { sessionId: 'a'.repeat(201) },
    { sessionId: 'a', requestId: null },
    { sessionId: 'a', kind: 'other' },
    { sessionId: 'a', via: 'mail' },
    { sessionId: 'a', via: 'feishu', kind: 'completed' },
  ]) {
    assert.equal(question(invalid), 'malformed', JSON.stringify(invalid));
  }
  assert.equal(parseQuestionNotifyLine(`${QUESTION_NOTIFY_PREFIX}{"sessionId":`), 'malformed');
});

test('treats all other lines as ordinary output', () => {
  for (const line of ['[desk-question-notify]{"sessionId":"a"}', ` ${QUESTION_NOTIFY_PREFIX}{}`]) {
    assert.equal(parseQuestionNotifyLine(line), undefined);
    assert.equal(parseAutomationNotifyLine(line), undefined);
  }
});
