import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { captureInCssPixels } from '../actions/capture.ts';
import { inspectWriteTarget, keywordNamesOf } from '../actions/write-target.ts';
import { AGENT_SNAPSHOT_ACTIONS } from '../snapshot/snapshot.ts';
import { AGENT_TABLE_ACTIONS } from '../tables/table-actions.ts';
import { createTestPages, type TestPage } from '../test-pages.ts';

const pages = createTestPages();
after(pages.end);

const read = async (page: TestPage) => (await page.run(AGENT_SNAPSHOT_ACTIONS.snapshot)).snapshot;

async function type(page: TestPage, field: string, text: string): Promise<void> {
  await page.evaluate(`${field}.focus()`);
  for (const key of text) await page.tab.guest.press({ key, modifiers: [], text: key });
}

/** Fields for secrets. Each shows its text. */
const SECRET = `
  <input autocomplete=current-password><input autocomplete=new-password>
  <input role=combobox autocomplete=one-time-code>
  <input name=sms-code><input placeholder=请输入验证码>
  <input id=was type=password><input id=styled style="-webkit-text-security: disc">
  <input style="font-family: text-security-disc">`;

/** Fields that only look similar. */
const ORDINARY = `
  <label>Email for password reset <input></label>
  <label>Meeting password <input name=meetingPassword></label>
  <label>Folder <input name=pwd></label>
  <input role=combobox autocomplete=new-password>
  <input name=potpourri>
  <label>Amount <input value=1></label>
  <input type=hidden name=sms-code value=Amount><button id=sms-code>Send</button>
  <div contenteditable aria-label="Message to #mfa-rollout">open99</div>`;

test('recognizes fields for secrets by what they do, not by labels', async () => {
  const page = await pages.open(`<main>${SECRET}</main><form>${ORDINARY}</form>
    <script>for (const [place, text] of [['main', 'hidden'], ['form', 'open']])
      for (const [index, field] of document.querySelectorAll(place + ' input:not([type=hidden])').entries())
        field.value = text + (index + 10);
    </script>`);
  await read(page);
  await page.evaluate('was.type = "text"; styled.style = ""');
  const outline = await read(page);
  assert.doesNotMatch(outline, /hidden\d/);
  assert.equal(outline.match(/: "••••••"/g)?.length, 8);
  assert.equal(new Set(outline.match(/open\d+/g)).size, 7);
  assert.match(outline, /Amount/);
});

test('still asks about a high-risk button whose text is also a password', async () => {
  const page = await pages.open(`<input type=password id=field>
    <button id=pay type=button>Pay-now!</button>`);
  await type(page, 'field', 'Pay-now!');
  assert.match(await read(page), /button "••••••"/);
  const { host, tab } = page;
  const values = { ref: await page.refTo('pay') };
  const { signal } = new AbortController();
  const target = await inspectWriteTarget({ host, tab, signal }, 'click', values);
  assert.deepEqual(keywordNamesOf('click', values, target), ['Pay-now!']);
});

test('keeps ordinary fields and texts readable near secrets', async () => {
  const page = await pages.open(`<input id=step type=password><input type=password value=Password>
    <input id=digit type=password maxlength=1><input aria-label=Quantity value=2>
    <label>City <input autocomplete=one-time-code value=Berlin></label><h1>Hotels in Berlin</h1>
    <p>Password: 8 letters</p>
    <div role=dialog aria-label="Enter the 6-digit code"><input name=otp value=6></div>`);
  await type(page, 'digit', '2');
  await type(page, 'step', 'hunter-one');
  await read(page);
  // The next question of a sign-up in the same element.
  await page.evaluate('digit.remove(); Object.assign(step, { type: "text", value: "" })');
  await type(page, 'step', 'Tea Ltd.');
  const outline = await read(page);
  for (const text of ['Tea Ltd.', 'Hotels in Berlin', 'Password: 8', 'Enter the 6-digit code']) {
    assert.ok(outline.includes(text), `${text} is missing in ${outline}`);
  }
  assert.match(outline, /"Quantity".*: "2"/);
});

test('masks a shown password in screenshots, but not for the user', async () => {
  const page = await pages.open(`<input type=password id=secret><input id=guest value=Ann>
    <div id=app><p id=said></p><p id=other>Welcome</p></div><x-field></x-field><script>
      kept = document.querySelector('x-field').attachShadow({ mode: 'closed' });
      kept.innerHTML = '<input type=password value=hunter-two>';
    </script>`);
  const elements = '[secret, guest, said, other, kept.firstChild]';
  await type(page, 'secret', 'hunter-one');
  await read(page);
  await page.evaluate(
    `secret.type = kept.firstChild.type = "text"; said.textContent = "It is hunter-one.";
      // Some pages keep what the user has typed in an attribute of a container.
      app.dataset.state = "hunter-one"`,
  );
  const seen = () =>
    page.evaluate(`${elements}.map((each) => getComputedStyle(each).webkitTextSecurity)`);
  const { command } = page.host;
  const inPicture: unknown[] = [];
  const host: typeof page.host = {
    ...page.host,
    async command(tab, method, parameters, signal) {
      if (method === 'Page.captureScreenshot') inPicture.push(await seen());
      return command(tab, method, parameters, signal);
    },
  };
  await captureInCssPixels({ host, tab: page.tab, signal: new AbortController().signal }, {});
  assert.deepEqual(inPicture, [['disc', 'none', 'disc', 'none', 'disc']]);
  assert.deepEqual(await seen(), ['none', 'none', 'none', 'none', 'none']);
});

test('remembers a password that the user changes while the page shows it', async () => {
  const page = await pages.open('<input type=password id=field>');
  await type(page, 'field', 'abc');
  await page.evaluate('field.type = "text"');
  assert.match(await read(page), /textbox .*: "••••••"/);
  await type(page, 'field', '-123');
  assert.match(await read(page), /textbox .*: "••••••"/);
  // Other pages put in a new field.
  await page.evaluate(`field.outerHTML = '<input id=field value="' + field.value + '">'`);
  assert.match(await read(page), /textbox .*: "••••••"/);
});

test('masks a password that the user types after pressing "Show"', async () => {
  const page = await pages.open('<label>Password <input type=password id=field></label>');
  await read(page);
  await page.evaluate('field.type = "text"');
  await type(page, 'field', 'abc');
  await type(page, 'field', 'def');
  assert.match(await read(page), /textbox .*: "••••••"/);
});

test('masks a password from any frame, also while that is loading', async () => {
  const page = await pages.open(`<x-login></x-login><iframe></iframe><script>
    const login = document.querySelector('x-login').attachShadow({ mode: 'closed' });
    login.innerHTML = '<iframe></iframe>';
    const frames = [login.firstChild, document.querySelector('iframe')];
  </script>`);
  await page.evaluate(`for (const { contentDocument } of frames)
    contentDocument.write('<input type=password>')`);
  await page.evaluate(`for (const { contentDocument } of frames) {
    const field = contentDocument.querySelector('input');
    field.focus();
    contentDocument.execCommand('insertText', false, 'hunter-one');
    field.type = 'text';
  }`);
  assert.equal((await read(page)).match(/textbox .*: "••••••"/g)?.length, 2);
});

test('masks a password wherever the page shows it', async () => {
  const page = await pages.open(`<input type=password id=first><input type=password id=second>
    <table><tr><td id=cell></td></tr></table>
    <label><input type=checkbox id=show> Show <input id=inLabel></label>
    <x-field></x-field><p id=said></p><iframe srcdoc="<input type=password id=third><p>"></iframe>
    <script>
      kept = document.querySelector('x-field').attachShadow({ mode: 'closed' });
      kept.innerHTML = '<input type=password value=hunter-six><table><tr><td><input></table>';
    </script>`);
  await read(page);
  await type(page, 'first', 'hunter-one');
  await type(page, 'second', 'hunter-two');
  await type(page, 'frames[0].third', 'hunter-three');
  await page.evaluate(`cell.innerHTML = '<input id=shown>'; shown.value = first.value; first.remove();
    inLabel.value = second.value; said.textContent = 'Your password is ' + second.value + '.';
    second.value = ''; frames[0].third.type = 'text';
    frames[0].document.querySelector("p").attachShadow({ mode: 'closed' }).innerHTML =
      '<input name=otp value=hunter-four>';
    kept.firstChild.type = 'text'; kept.querySelector('td input').value = 'hunter-one'`);
  const outline = await read(page);
  assert.doesNotMatch(outline, /hunter/);
  assert.match(outline, /Your password is ••••••\./);
  assert.match(outline, /cell "••••••"/i);
  assert.match(outline, /checkbox "Show ••••••"/);

  const [row] = (await page.run(AGENT_TABLE_ACTIONS.read_table)).rows;
  assert.deepEqual(row?.cells, ['••••••']);
  const ref = await page.refTo('kept.querySelector("table")');
  assert.deepEqual((await page.run(AGENT_TABLE_ACTIONS.read_table, { ref })).rows[0]?.cells, [
    '••••••',
  ]);
  const { host, tab } = page;
  const { signal } = new AbortController();
  const values = { ref: await page.refTo('cell') };
  const target = await inspectWriteTarget({ host, tab, signal }, 'click', values);
  assert.deepEqual([target.name, target.nameForAgent], ['hunter-one', '••••••']);
});
