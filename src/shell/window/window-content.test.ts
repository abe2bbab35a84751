import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestCoreServices } from '../test-core-services.ts';
import { type ContentSlot, currentContent, type OwnPage } from './window-content.ts';

const pageOf = (locale: string): OwnPage => ({ name: 'login', query: { locale } });

test('shows the page with the highest priority, else the agent, else the splash page', () => {
  const core = createTestCoreServices({});
  const { windowContent, wall } = core;
  const harness = { url: undefined as string | undefined };
  const shown = () => currentContent(core, harness);
  const slots: readonly ContentSlot[] = [
    'entry',
    'launch',
    'sign-in',
    'startup failure',
    'import question',
  ];
  for (const slot of slots) {
    windowContent.put(slot, pageOf(slot));
    assert.deepEqual(shown(), pageOf(slot));
  }
  harness.url = 'http://127.0.0.1:1';
  for (const slot of [...slots].reverse()) {
    assert.deepEqual(shown(), pageOf(slot));
    windowContent.clear(slot);
  }
  assert.equal(shown(), 'agent');
  wall.raise();
  assert.notEqual(shown(), 'agent');
});

test('reports only changes of the visible page', () => {
  const { windowContent } = createTestCoreServices({});
  const changes: (readonly [opens: boolean, slot: ContentSlot | undefined])[] = [];
  windowContent.onChanged((opens) => changes.push([opens, windowContent.top?.slot]));
  windowContent.put('sign-in', pageOf('en'));
  windowContent.put('launch', pageOf('en'));
  windowContent.clear('launch');
  windowContent.clear('startup failure');
  assert.deepEqual(changes, [[true, 'sign-in']]);
  // The same slot gets another page.
  windowContent.put('sign-in', pageOf('zh'));
  windowContent.clear('sign-in');
  assert.deepEqual(changes.slice(1), [
    [true, 'sign-in'],
    [false, undefined],
  ]);
});
