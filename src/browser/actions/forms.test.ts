import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { AGENT_SNAPSHOT_ACTIONS } from '../../page-automation/index.ts';
import { createTestPages } from '../../page-automation/test-pages.ts';
import { type } from './keyboard-actions.ts';

const pages = createTestPages();
after(pages.end);

interface Form {
  readonly html: string;
  /** What the user types, by the ID of the field. */
  readonly typed: Readonly<Record<string, string>>;
  /** What the page does then. */
  readonly change?: string;
  /** What the agent fills in and reads. */
  readonly open: Readonly<Record<string, string>>;
  /** IDs of the fields that the agent must leave alone. */
  readonly secret: readonly string[];
}

const FORMS: Readonly<Record<string, Form>> = {
  'a sign-up that asks all questions in the same field': {
    html: '<h1 id=question>Choose a password</h1><input id=answer type=password>',
    typed: { answer: 'Summer-2027' },
    change: 'question.textContent = "Company"; answer.type = "text"; answer.value = ""',
    open: { answer: 'Tea Ltd.' },
    secret: [],
  },
  'a login that becomes a sign-up with the same fields': {
    html: '<label for=field>Password</label><input id=field type=password>',
    typed: {},
    change: 'document.querySelector("label").textContent = "Last name"; field.type = "text"',
    open: { field: 'Lee' },
    secret: [],
  },
  'a login that shows the password': {
    html: `<input id=user><input id=password type=password>
      <button type=button onclick="password.type = 'text'">Show</button>`,
    typed: { user: 'student01', password: 'student01' },
    change: 'document.querySelector("button").click()',
    open: { user: 'ann' },
    secret: ['password'],
  },
  'a PIN with one field for each digit': {
    html: `<input id=first type=password maxlength=1><input id=second type=password maxlength=1>
      <label>Guests <input id=guests></label>`,
    typed: { first: '4', second: '2' },
    change: 'first.type = second.type = "text"',
    open: { guests: '4' },
    secret: ['first', 'second'],
  },
  'a meeting, booked by a user whose password is a word': {
    html: `<input id=login type=password><h1>Meeting in Berlin</h1><input id=city>
      <label>Meeting password <input id=meeting name=password></label>
      <label>Folder <input id=folder name=pwd></label>
      <label>Code <input id=code autocomplete=one-time-code></label>`,
    typed: { login: 'Berlin', code: '123456' },
    change: 'login.remove()',
    open: { city: 'Berlin', meeting: 'Oolong-77', folder: '/tea' },
    secret: ['code'],
  },
};

test('fills in ordinary forms, except passwords and codes', async (t) => {
  const page = await pages.open('');
  for (const [name, { html, typed, change = '', open, secret }] of Object.entries(FORMS)) {
    await t.test(name, async () => {
      await page.show(html);
      for (const [field, text] of Object.entries(typed)) {
        await page.evaluate(`${field}.focus()`);
        await page.evaluate(`document.execCommand("insertText", false, ${JSON.stringify(text)})`);
      }
      await page.run(AGENT_SNAPSHOT_ACTIONS.snapshot);
      await page.evaluate(change);
      const fill = async (field: string, text: string) =>
        Object(await page.run(type, { ref: await page.refTo(field), text }));
      for (const [field, text] of Object.entries(open)) {
        assert.equal((await fill(field, text)).value, text, field);
      }
      for (const field of secret) {
        await assert.rejects(fill(field, 'x'), { code: 'password-field' }, field);
      }
      const { snapshot } = await page.run(AGENT_SNAPSHOT_ACTIONS.snapshot);
      for (const text of Object.values(open)) assert.ok(snapshot.includes(`: "${text}"`), snapshot);
      assert.equal(snapshot.match(/: "••••••"$/gm)?.length ?? 0, secret.length, snapshot);
    });
  }
});
