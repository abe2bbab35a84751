import assert from 'node:assert/strict';
import { test } from 'node:test';
import { groundWith } from '../test-ground.ts';
import { type OwnPage, type Place, whatToShow } from './stage.ts';

const pageOf = (locale: string): OwnPage => ({ name: 'login', query: { locale } });

test('the window shows the most urgent page, then the agent, then that it is on its way', () => {
  const ground = groundWith({});
  const { stage, wall } = ground;
  const harness = { url: undefined as string | undefined };
  const shown = () => whatToShow(ground, harness);
  const places: readonly Place[] = [
    'entry',
    'launch',
    'sign-in',
    'startup failure',
    'import question',
  ];
  for (const place of places) {
    stage.put(place, pageOf(place));
    assert.deepEqual(shown(), pageOf(place));
  }
  harness.url = 'http://127.0.0.1:1';
  for (const place of [...places].reverse()) {
    assert.deepEqual(shown(), pageOf(place));
    stage.clear(place);
  }
  assert.equal(shown(), 'agent');
  wall.raise();
  assert.notEqual(shown(), 'agent');
});

test('the window hears only of what a person sees', () => {
  const { stage } = groundWith({});
  const heard: (readonly [opens: boolean, place: Place | undefined])[] = [];
  stage.onChanged((opens) => heard.push([opens, stage.first?.place]));
  stage.put('sign-in', pageOf('en'));
  stage.put('launch', pageOf('en'));
  stage.clear('launch');
  stage.clear('startup failure');
  assert.deepEqual(heard, [[true, 'sign-in']]);
  // The same place, and another page.
  stage.put('sign-in', pageOf('zh'));
  stage.clear('sign-in');
  assert.deepEqual(heard.slice(1), [
    [true, 'sign-in'],
    [false, undefined],
  ]);
});
