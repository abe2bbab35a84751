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

test('a line about an automation says how it went, or counts for nothing', () => {
  assert.deepEqual(automation({ ...task, color: 'red' }), task);
  assert.deepEqual(automation({ ...task, title: `\n a\tb${'\0'.repeat(195)}` }), {
    ...task,
    title: 'a b',
  });
  for (const well of [
    { ...virtual, outcome: 'failed' },
    { ...virtual, outcome: 'missing-config', title: '' },
    { ...virtual, outcome: 'skipped', reason: 'create_failed' },
  ]) {
    assert.deepEqual(automation(well), well);
  }
  for (const wrong of [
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
    assert.equal(automation(wrong), 'malformed', JSON.stringify(wrong));
  }
});

test('a line about a question names its session, or counts for nothing', () => {
  for (const well of [
    { sessionId: 'a' },
    { sessionId: 'a'.repeat(200), requestId: 'r-1', kind: 'completed' },
    { sessionId: 'a', via: 'feishu', kind: 'approval' },
  ]) {
    assert.deepEqual(question({ ...well, color: 'red' }), well);
  }
  for (const wrong of [
    {},
    { sessionId: '-a' },
    { sessionId: 'a'.repeat(201) },
    { sessionId: 'a', requestId: null },
    { sessionId: 'a', kind: 'other' },
    { sessionId: 'a', via: 'mail' },
    { sessionId: 'a', via: 'feishu', kind: 'completed' },
  ]) {
    assert.equal(question(wrong), 'malformed', JSON.stringify(wrong));
  }
  assert.equal(parseQuestionNotifyLine(`${QUESTION_NOTIFY_PREFIX}{"sessionId":`), 'malformed');
});

test('every other line is ordinary output', () => {
  for (const line of ['[desk-question-notify]{"sessionId":"a"}', ` ${QUESTION_NOTIFY_PREFIX}{}`]) {
    assert.equal(parseQuestionNotifyLine(line), undefined);
    assert.equal(parseAutomationNotifyLine(line), undefined);
  }
});
