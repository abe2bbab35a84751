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

/** Fields for secrets. Each shows its text. */
const SECRET = `
  <label>Password <input></label>
  <label for=a>Password * <button>Show</button></label><input id=a>
  <input aria-label="Please enter your password">
  <input aria-label="Create a strong password"><input aria-label="Re-type password">
  <input aria-label="Password (at least 8 characters)">
  <input placeholder=支付密码>
  <input placeholder=请再次输入6位支付密码>
  <b id=heading>New password</b><input aria-labelledby=heading>
  <textarea aria-label="Confirm password"></textarea>
  <input name=user[newPassword]>
  <input id=login_password_confirmation>
  <input name=password2><input id=user_pass>
  <input autocomplete=current-password>
  <input role=combobox autocomplete=one-time-code>
  <input name=sms-code>
  <input id=was type=password>`;

/** Fields that only look similar. */
const ORDINARY = `
  <label>Email for password reset <input></label>
  <input aria-label="Password length" id=password_length>
  <input aria-label="Forgot password" name=forgot-password>
  <input placeholder=找回密码的邮箱>
  <input role=combobox autocomplete=new-password>
  <input name=potpourri><input name=boarding_pass>
  <label>Amount <input value=1></label>
  <input type=hidden name=sms-code value=Amount>`;

test('recognizes fields for passwords by their purpose, name or whole label', async () => {
  const page = await pages.open(`<main>${SECRET}</main><form>${ORDINARY}</form>
    <script>for (const [place, text] of [['main', 'hidden'], ['form', 'open']])
      for (const [index, field] of document.querySelectorAll(place + ' :is(input:not([type=hidden]), textarea)').entries())
        field.value = text + (index + 10);
    </script>`);
  await read(page);
  await page.evaluate('was.type = "text"');
  const outline = await read(page);
  assert.doesNotMatch(outline, /hidden\d/);
  assert.equal(outline.match(/: "••••••"/g)?.length, 18);
  assert.equal(new Set(outline.match(/open\d+/g)).size, 8);
  assert.match(outline, /Amount/);
});

test('still asks about a high-risk button whose text a page declares a password', async () => {
  const page = await pages.open(`<input type=password value=Pay-now! hidden>
    <button id=pay type=button>Pay-now!</button>`);
  assert.match(await read(page), /button "••••••"/);
  const { host, tab } = page;
  const values = { ref: await page.refTo('pay') };
  const { signal } = new AbortController();
  const target = await inspectWriteTarget({ host, tab, signal }, 'click', values);
  assert.deepEqual(keywordNamesOf('click', values, target), ['Pay-now!']);
});

test('keeps ordinary fields and texts readable near passwords', async () => {
  const page = await pages.open(`<input id=step name=password type=password value=hunter-one>
    <input id=digit type=password maxlength=1 value=2><input aria-label=Quantity value=2>
    <x-account id=change-password></x-account><x-field id=password></x-field>
    <label>City <input autocomplete=new-password value=Berlin></label><h1>Hotels in Berlin</h1>
    <div role=dialog aria-label="Enter the 6-digit code"><input name=otp value=6></div><script>
      const fill = (name, html) => {
        document.querySelector(name).attachShadow({ mode: 'open' }).innerHTML = html;
      };
      fill('x-account', '<input value=ann@tea.test><input type=password>');
      fill('x-field', '<input type=checkbox><input value=hunter-two>');
    </script>`);
  await read(page);
  // The next question of a sign-up in the same element, after a PIN.
  await page.evaluate(
    'digit.remove(); Object.assign(step, { name: "company", type: "text", value: "Tea Ltd." })',
  );
  const outline = await read(page);
  for (const text of ['Tea Ltd.', 'ann@tea.test', 'Hotels in Berlin', 'Enter the 6-digit code']) {
    assert.ok(outline.includes(text), `${text} is missing in ${outline}`);
  }
  assert.match(outline, /"Quantity".*: "2"/);
  assert.doesNotMatch(outline, /hunter/);
});

test('masks a shown password in screenshots, but not for the user', async () => {
  const page = await pages.open(`<input type=password id=secret value=hunter-one>
    <input id=guest value=Ann><p id=said></p><x-field></x-field><script>
      kept = document.querySelector('x-field').attachShadow({ mode: 'closed' });
      kept.innerHTML = '<input name=password value=hunter-two>';
    </script>`);
  const elements = '[secret, guest, said, kept.firstChild]';
  await read(page);
  await page.evaluate('secret.type = "text"; said.textContent = "It is hunter-one."');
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
  assert.deepEqual(inPicture, [['disc', 'none', 'disc', 'disc']]);
  assert.deepEqual(await seen(), ['none', 'none', 'none', 'none']);
});

test('remembers a password that the user typed before the agent looked', async () => {
  const page = await pages.open('<input type=password id=field>');
  await page.evaluate('field.focus()');
  await page.tab.guest.insertText('abc');
  await page.evaluate('field.type = "text"');
  assert.match(await read(page), /textbox .*: "••••••"$/);
});

test('remembers a password that the page moves to another field', async () => {
  const page = await pages.open(`<input type=password id=field value="hunter-one ">
    <input id=shown hidden><p id=said></p>`);
  await read(page);
  await page.evaluate(`shown.value = said.textContent = field.value; field.value = '';
    field.hidden = true; shown.hidden = false`);
  assert.doesNotMatch(await read(page), /hunter/);
});

test('masks a password wherever the page shows it', async () => {
  const page = await pages.open(`<input type=password id=first value=hunter-one>
    <input type=password id=second value=hunter-two><input type=password id=third value=1234>
    <table><tr><td id=cell></td><td id=copy></td></tr></table>
    <label><input type=checkbox id=show> Show <input id=inLabel></label>
    <x-field></x-field><p id=said></p><button id=take>Copy</button><p>Room 1234</p><script>
      kept = document.querySelector('x-field').attachShadow({ mode: 'closed' });
      kept.innerHTML = '<input type=password value=hunter-six><table><tr><td><input></table>';
    </script>`);
  await read(page);
  // The user has changed the password since, and the page replaces the field.
  await page.evaluate(`gone = first; gone.value += '!'; gone.remove(); second.style = 'position: absolute; left: -999px';
    third.hidden = true;
    cell.innerHTML = '<input id=shown>'; shown.value = gone.value;
    inLabel.value = second.value; said.textContent = 'Your password is ' + second.value + '.'; take.title = 'Copy ' + gone.value;
    copy.innerHTML = '<input value=1234>';
    kept.firstChild.type = 'text'; kept.querySelector('td input').value = 'hunter-six'`);
  const outline = await read(page);
  assert.doesNotMatch(outline, /hunter/);
  assert.match(outline, /Your password is ••••••\./);
  assert.match(outline, /cell "••••••"/i);
  assert.match(outline, /checkbox "Show ••••••"/);
  assert.match(outline, /Room 1234/);
  assert.equal(outline.match(/1234/g)?.length, 1);

  const [row] = (await page.run(AGENT_TABLE_ACTIONS.read_table)).rows;
  assert.deepEqual(row?.cells, ['••••••', '••••••']);
  const ref = await page.refTo('kept.querySelector("table")');
  assert.deepEqual((await page.run(AGENT_TABLE_ACTIONS.read_table, { ref })).rows[0]?.cells, [
    '••••••',
  ]);
  const { host, tab } = page;
  const { signal } = new AbortController();
  const values = { ref: await page.refTo('copy') };
  const target = await inspectWriteTarget({ host, tab, signal }, 'click', values);
  assert.deepEqual([target.name, target.nameForAgent], ['1234', '••••••']);
});
