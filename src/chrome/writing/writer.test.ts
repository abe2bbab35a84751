import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { folderWith } from '../../../tests/support/folder.ts';
import { eventually } from '../../../tests/support/until.ts';
import { createSignal } from '../../common/signal.ts';
import {
  type CdpEvent,
  createAgentClipboards,
  DEFAULT_HIGH_RISK_SETTINGS,
  decideSiteAccess,
  type SiteRule,
  urlHost,
  workspaceUploadFiles,
} from '../../page-automation/index.ts';
import { createTestPages } from '../../page-automation/test-pages.ts';
import type { ChromeCaller } from '../caller.ts';
import { ChromeConfirmBroker } from '../session/confirm-broker.ts';
import { ChromeOperations } from '../session/operations.ts';
import type { ChromeTab, ChromeTabHost } from '../tabs/chrome-tab.ts';
import { createAskUser } from './ask-user.ts';
import { UPLOAD_ERRORS } from './file-upload.ts';
import { coordinateArg, parseClickModifiers, parseKeySequence } from './input-arguments.ts';
import { createChromeWriter } from './writer.ts';

const pages = createTestPages();
after(pages.end);

/** Creates the writing tools for a real page. The test answers for the user. */
async function createTestWriter(html: string, tier?: SiteRule['tier']) {
  const page = await pages.open(html);
  const { signal } = new AbortController();
  const url = String(await page.evaluate('location.href'));
  const { refs } = page.tab;
  const pageEvents = createSignal<[event: CdpEvent]>(assert.ifError);
  const cdp = {
    subscribe: pageEvents.subscribe,
    send: (_target: string, method: string, parameters: object) =>
      page.host.command(page.tab, method, parameters, signal),
  };
  const tab = {
    tabId: 1,
    sessionId: 's',
    target: '1',
    url,
    title: '',
    refs,
    cdp,
  } as unknown as ChromeTab;
  const log = () => {};
  const rules: SiteRule[] = tier
    ? [{ pattern: urlHost(url), tier, source: { kind: 'manual', at: 1 }, updatedAt: 1 }]
    : [];
  const operations = new ChromeOperations({
    theme: () => 'light',
    locale: () => 'en',
    reveal() {},
    log,
  });
  const broker = new ChromeConfirmBroker({ locale: () => 'en', log });
  const host: ChromeTabHost = {
    ...(page.host as unknown as ChromeTabHost),
    pageInfo: () => tab,
    assertAddress() {},
    async assertReadable() {},
    withoutOverlay: (_tab, _signal, run) => run(),
    async focusTab() {},
    leavePage: async () => ({ frameId: '' }),
    isReloading: () => false,
    async settle() {},
  };
  const writes = createChromeWriter({
    host,
    siteRules: {
      decide: async (hostname, access) => decideSiteAccess(rules, hostname, access),
      async trust() {},
    },
    highRisk: { get: async () => DEFAULT_HIGH_RISK_SETTINGS },
    clipboards: createAgentClipboards(log),
    broker,
    operations,
    log,
  });
  const caller: ChromeCaller = { sessionId: 's', automation: false };
  return {
    page,
    broker,
    operations,
    async refTo(expression: string) {
      const ref = await page.refTo(expression);
      tab.refs = page.tab.refs;
      return ref;
    },
    computer: (values: object) => writes.computer(tab, caller, { ...values }, signal),
    formInput: (values: object) => writes.formInput(tab, caller, { ...values }, signal),
    fileUpload: (workspace: string, values: object) =>
      writes.fileUpload(tab, { ...caller, workspace }, { ...values }, signal),
    /** Reports that the tab shows another document. */
    navigated: (frame: object) =>
      pageEvents.emit({
        kind: 'event',
        targetId: '1',
        method: 'Page.frameNavigated',
        params: { frame },
      }),
    /** Waits for the question, runs `meanwhile`, and then answers. */
    async answers(answer: string, meanwhile = async (): Promise<unknown> => undefined) {
      await eventually(() => broker.state().pending.length === 1);
      const [question] = broker.state().pending;
      await meanwhile();
      assert.deepEqual(broker.answer(question?.id, answer, 'desk'), { ok: true });
      return question;
    },
  };
}

test('asks before the first action on a site without a rule', async () => {
  const { page, refTo, computer, answers } = await createTestWriter(
    '<button id=add onclick="told = event.isTrusted">Add</button><script>told = 0</script>',
  );
  const ref = await refTo('add');
  const click = () => computer({ action: 'left_click', ref });
  const first = click();
  const question = await answers('allow-once', async () => {
    assert.equal(await page.evaluate('told'), 0);
  });
  assert.equal(question?.text.title, 'Click "Add"?');
  assert.deepEqual(question?.answers, ['allow-once', 'trust-site', 'deny']);
  assert.match(Object(await first).done, /^Clicked element/);
  assert.equal(await page.evaluate('told'), true);

  const again = assert.rejects(click(), { code: 'user-denied' });
  await answers('deny');
  await again;
});

test('brings the tab of the next question to the front only after the first was answered', async () => {
  const brought: number[] = [];
  const broker = new ChromeConfirmBroker({ locale: () => 'en', log() {} });
  const focusTab = async ({ tabId }: ChromeTab) => void brought.push(tabId);
  const host = { focusTab } as unknown as ChromeTabHost;
  const ask = createAskUser({
    host,
    broker,
    operations: new ChromeOperations({
      theme: () => 'light',
      locale: () => 'en',
      reveal() {},
      log() {},
    }),
  });
  const { signal } = new AbortController();
  const consent = { clearedHost: undefined, declared: false, impact: undefined };
  const asks = (tabId: number) => {
    const sessionId = String(tabId);
    const tab = { tabId, sessionId, cdp: { subscribe: () => () => {} } } as unknown as ChromeTab;
    const question = {
      id: sessionId,
      sessionId,
      kind: 'site',
      action: 'click',
      host: 'shop.test',
      target: { role: 'button', name: 'Add' },
      reasons: [],
      answers: ['allow-once', 'deny'],
      element: undefined,
    } as const;
    const write = { host, tab, caller: { sessionId, automation: false }, consent, signal };
    return ask(write, question);
  };
  const first = asks(1);
  const second = asks(2);
  // The app shows both questions.
  await eventually(() => broker.state().pending.length === 2);
  assert.deepEqual(brought, [1]);
  broker.answer('1', 'allow-once', 'chrome');
  await first;
  assert.deepEqual(brought, [1, 2]);
  broker.answer('2', 'allow-once', 'chrome');
  await second;
});

test('a question names a frame by its host, and has another title for an element without a name', async () => {
  const { refTo, computer, answers } = await createTestWriter(
    `<iframe id=pay src="https://pay.example/card"></iframe><button id=icon>&nbsp;</button>`,
  );
  for (const [id, title] of [
    ['pay', 'Click "pay.example"?'],
    ['icon', 'Click on the page?'],
  ] as const) {
    const click = assert.rejects(computer({ action: 'left_click', ref: await refTo(id) }));
    assert.equal((await answers('deny'))?.text.title, title);
    await click;
  }
});

test('asks next to the focused field, also inside a web component', async () => {
  const { page, computer, answers, operations } = await createTestWriter(
    `<search-box id=box style="display: block"></search-box><script>
      box.attachShadow({ mode: 'closed' }).innerHTML =
        '<input style="box-sizing: border-box; width: 70px; margin-left: 90px" autofocus>';
    </script>`,
  );
  await eventually(async () => (await page.evaluate('document.activeElement.id')) === 'box');
  const caller = { sessionId: 's', automation: false };
  const call = await operations.begin(caller, { tool: 'computer' }, new AbortController().signal);
  call.focus(1);
  async function widthOfPlace(action: object): Promise<number | undefined> {
    const writing = assert.rejects(computer(action), { code: 'user-denied' });
    let width: number | undefined;
    await answers('deny', async () => {
      width = operations.snapshot().sessions[0]?.confirm?.rect?.width;
    });
    await writing;
    return width;
  }
  const width = await widthOfPlace({ action: 'type', text: 'tea' });
  // Without the border and padding.
  assert.ok(width !== undefined && width > 50 && width < 70, String(width));
  // The whole page is no place for a question.
  await page.evaluate('box.remove()');
  assert.equal(await widthOfPlace({ action: 'key', text: 'Escape' }), undefined);
  // In many mail editors, the whole page is the text field.
  await page.evaluate("document.designMode = 'on'");
  assert.ok(await widthOfPlace({ action: 'type', text: 'tea' }));
});

test('does nothing if the element has changed since the user agreed', async () => {
  const { page, refTo, computer, answers } = await createTestWriter(
    '<form onsubmit="told++; return false"><button id=pay>Pay 1</button></form><script>told = 0</script>',
    'operate',
  );
  const ref = await refTo('pay');
  const cheap = assert.rejects(computer({ action: 'left_click', ref }), { code: 'stale-ref' });
  const question = await answers('allow-once', () => page.evaluate('pay.textContent = "Pay 1000"'));
  assert.deepEqual(question?.answers, ['allow-once', 'deny']);
  await cheap;
  assert.equal(await page.evaluate('told'), 0);
});

test('asks before an upload presses a button that submits its form', async (t) => {
  const { page, refTo, fileUpload, answers } = await createTestWriter(
    '<form><button id=order onclick="told++">Order now</button></form><script>told = 0</script>',
    'operate',
  );
  const workspace = folderWith(t, { 'tea.txt': 'green' });
  const ref = await refTo('order');
  const upload = assert.rejects(fileUpload(workspace, { ref, paths: ['tea.txt'] }), {
    code: 'user-denied',
  });
  assert.equal((await answers('deny'))?.text.title, 'Click "Order now"?');
  await upload;
  assert.equal(await page.evaluate('told'), 0);
});

test('a question is withdrawn when its page has gone', async () => {
  const { refTo, computer, broker, navigated } = await createTestWriter(
    '<button id=add>Add</button>',
  );
  const click = assert.rejects(computer({ action: 'left_click', ref: await refTo('add') }), {
    code: 'stale-ref',
    message: /changed or crashed before the user answered/,
  });
  await eventually(() => broker.state().pending.length === 1);
  navigated({ id: 'advertisement', parentId: 'page' });
  assert.equal(broker.state().pending.length, 1);
  navigated({ id: 'page' });
  await click;
  assert.deepEqual(broker.state().pending, []);
});

test('clicks what a screenshot shows at a point, also after scrolling and in frames', async () => {
  const { page, computer } = await createTestWriter(
    `<style>button, iframe { display: block; height: 40px }</style><body style="margin: 0"><script>
      for (let at = 0; at < 99; at += 1) document.write('<button onclick="told = ' + at + '">Add')
    </script><iframe style="height: 80px; padding-top: 40px" srcdoc="<style>
      body { margin: 0 } button { display: block; height: 40px }</style>
      <button onclick='parent.told = event.isTrusted'>Edit</button>
      <button onclick='parent.told = 0'>Delete</button>"></iframe>`,
    'operate',
  );
  await page.evaluate('scrollTo(0, 60)');
  await computer({ action: 'left_click', coordinate: [20, 30] });
  assert.equal(await page.evaluate('told'), 2);
  // The user scrolls after the screenshot.
  await computer({ action: 'screenshot' });
  await page.evaluate('scrollTo(0, 100)');
  const pointing = computer({ action: 'left_click', coordinate: [20, 30] });
  await assert.rejects(pointing, {
    code: 'stale-ref',
    message: /changed after your last screenshot/,
  });
  await page.evaluate('scrollTo(0, 99 * 40 - 200)');
  await computer({ action: 'screenshot' });
  const top = await page.evaluate('document.querySelector("iframe").getBoundingClientRect().top');
  await computer({ action: 'left_click', coordinate: [30, Number(top) + 60] });
  assert.equal(await page.evaluate('told'), true);
});

test('clicks an element in a closed shadow tree', async () => {
  const { page, refTo, computer } = await createTestWriter(
    `<div id=card></div><script>
      inside = card.attachShadow({ mode: 'closed' });
      inside.innerHTML = '<button onclick="told = true">Add</button>';
    </script>`,
    'operate',
  );
  await computer({ action: 'left_click', ref: await refTo('inside.firstChild') });
  assert.equal(await page.evaluate('told'), true);
});

test('opens links to a new tab in the background', async () => {
  const { page, refTo, computer } = await createTestWriter(
    `<a href="/" target=_blank><b id=new>New</b></a> <a href="/" id=here>Here</a>
    <svg width=50 height=50><a href="/"><rect id=drawn width=50 height=50 /></a></svg><script>
      told = [];
      onclick = (event) => {
        event.preventDefault();
        told.push(event.ctrlKey || event.metaKey);
      };
    </script>`,
    'operate',
  );
  for (const id of ['document.getElementById("new")', 'here', 'drawn']) {
    await computer({ action: 'left_click', ref: await refTo(id) });
  }
  assert.deepEqual(await page.evaluate('told'), [true, false, false]);
});

test('a right click reaches the page without opening the browser’s own menu', async () => {
  const { page, refTo, computer } = await createTestWriter(
    `<button id=row>Row</button><script>
      row.oncontextmenu = (event) => setTimeout(() => { told = event.defaultPrevented; });
    </script>`,
    'operate',
  );
  await computer({ action: 'right_click', ref: await refTo('row') });
  await eventually(async () => (await page.evaluate('globalThis.told')) === true);
});

test('sends text and keys to the focused field, and never to a password field', async () => {
  const { page, refTo, computer, formInput } = await createTestWriter(
    `<input id=name><input id=secret type=password><input id=tick type=checkbox readonly>
     <input id=loud type=range><input id=day type=date value="2027-01-01">
     <select id=size><option>S<option>M</select><button id=other>Other</button>
     <textarea id=code aria-multiline=true spellcheck=false></textarea>
     <div id=editor contenteditable></div><script>
       code.oninput = () => { code.value += '}'; };
       code.addEventListener('compositionstart', () => { code.oninput = null; });
       code.addEventListener('compositionend', ({ data }) => { composed = data; });
       editor.onbeforeinput = (event) => {
         event.preventDefault();
         editor.textContent = written = event.data;
       };
     </script>`,
    'operate',
  );
  await assert.rejects(computer({ action: 'type', text: 'x' }), { code: 'not-interactable' });
  await page.evaluate(`name_ = document.getElementById("name"); name_.focus();
    name_.onkeyup = () => { heard = name_.value; }`);
  await computer({ action: 'type', text: '你好' });
  assert.equal(await page.evaluate('heard'), '你好');
  await computer({ action: 'key', text: 'Home a Shift+b' });
  assert.equal(await page.evaluate('name_.value'), 'ab你好');
  // The clipboard holds what the user has copied. The agent can only paste its own text.
  await assert.rejects(computer({ action: 'key', text: 'ctrl+v' }), { code: 'users-clipboard' });
  await computer({ action: 'key', text: 'ctrl+a ctrl+x ctrl+v shift+Insert' });
  assert.equal(await page.evaluate('name_.value'), 'ab你好ab你好');
  // Code editors add brackets to text that does not come from an input method.
  await page.evaluate('code.focus()');
  await computer({ action: 'type', text: '{\n}' });
  assert.deepEqual(await page.evaluate('[code.value, composed]'), ['{\n}', '{\n}']);

  await page.evaluate('secret.focus()');
  await assert.rejects(computer({ action: 'type', text: 'x' }), { code: 'password-field' });
  await assert.rejects(computer({ action: 'key', text: 'Tab' }), { code: 'password-field' });

  const set = async (element: string, value: unknown) =>
    formInput({ ref: await refTo(element), value });
  assert.match(Object(await set('name_', 'x')).done, /^Set e\d+ to "x"$/);
  await set('tick', true);
  await set('size', ['M']);
  await set('loud', 70);
  await assert.rejects(set('day', 'tomorrow'), { code: 'not-interactable' });
  assert.deepEqual(
    await page.evaluate('[name_.value, tick.checked, size.value, loud.value, day.value]'),
    ['x', true, 'M', '70', '2027-01-01'],
  );
  assert.match(Object(await set('editor', 'Hello')).done, /to "Hello"$/);
  assert.equal(await page.evaluate('written'), 'Hello');
  assert.match(Object(await set('editor', 'a\nb')).done, /but the field now holds "a b"$/);
  await assert.rejects(set('secret', 'x'), { code: 'password-field' });
  await assert.rejects(set('other', 'x'), { code: 'not-interactable' });
  assert.equal(await page.evaluate('secret.value'), '');
});

test('text is typed only if an element that takes text has the focus', async () => {
  const { page, refTo, computer } = await createTestWriter(
    `<input id=secret type=password><input id=draft><button id=show>Show</button>
     <button id=reveal onclick="secret.type = 'text'; secret.focus()">Reveal</button>
     <login-field id=login></login-field><eye-button id=eye></eye-button><script>
       login.attachShadow({ mode: 'open' }).innerHTML = '<input type=password>';
       eye.attachShadow({ mode: 'open' }).innerHTML = '<button>Reveal</button>';
       login.field = login.shadowRoot.firstChild;
       eye.onclick = () => { login.field.type = 'text'; login.field.focus(); };
     </script>
     <input id=fixed readonly value=fixed><input id=loud type=range value=5><input id=day type=date><p id=note>Note</p>`,
    'operate',
  );
  const click = async (element: string) =>
    computer({ action: 'left_click', ref: await refTo(element) });
  const type = () => computer({ action: 'type', text: 'x' });

  await click('secret');
  await assert.rejects(type(), { code: 'password-field' });
  // The caret stays in the field when a button takes the focus.
  const clickFirst = { code: 'not-interactable', message: /Click the field first/ };
  for (const field of ['secret', 'draft']) {
    await click(field);
    await click('show');
    await assert.rejects(type(), clickFirst, field);
  }
  for (const element of ['fixed', 'note']) {
    await click(element);
    await assert.rejects(type(), clickFirst, element);
  }
  for (const element of ['day', 'loud']) {
    await click(element);
    await assert.rejects(type(), { code: 'not-interactable', message: /form_input/ }, element);
  }
  // A password that the user has typed stays secret while the page shows it.
  for (const [field, button] of [
    ['secret', 'reveal'],
    ['login.field', 'eye.shadowRoot.firstChild'],
  ] as const) {
    await page.evaluate(`${field}.focus()`);
    await page.evaluate('document.execCommand("insertText", false, "mine")');
    await click(button);
    await assert.rejects(type(), { code: 'password-field' }, button);
  }
  assert.deepEqual(await page.evaluate('[secret, draft, fixed, day].map(({ value }) => value)'), [
    'mine',
    '',
    'fixed',
    '',
  ]);
});

test('the agent is told when a field does not hold what it has typed', async () => {
  const { page, computer } = await createTestWriter(
    `<input id=short maxlength=1><input id=code oninput="value = value.toUpperCase()">
     <input id=chat oninput="value = ''"><textarea id=note></textarea>
     <textarea id=sheet style="position: fixed; width: 0; height: 0; padding: 0; border: 0"></textarea>`,
    'operate',
  );
  const cases = {
    short: /^Typed 4 character\(s\) at the focused element, but the field now holds "a"$/,
    code: /, but the field now holds "AB C"$/,
    chat: /, but the field is empty now, so look at the page/,
    note: /at the focused element$/,
    sheet: /, but the field is invisible, so look at the page/,
  };
  for (const [field, expected] of Object.entries(cases)) {
    await page.evaluate(`${field}.focus()`);
    assert.match(Object(await computer({ action: 'type', text: 'ab\nc' })).done, expected, field);
  }
});

test('form_input replaces the text of an editor that draws it itself', async () => {
  const { page, refTo, formInput } = await createTestWriter(
    `<div id=editor tabindex=0></div><script>
      drawn = 'old';
      selected = '';
      put = (text) => { drawn = drawn.replace(selected, '') + text; selected = ''; };
      editor.onkeydown = ({ key, ctrlKey, metaKey }) => {
        if (key === 'a' && (ctrlKey || metaKey)) selected = drawn;
        if (key === 'Delete') put('');
      };
      editor.editContext = new EditContext();
      editor.editContext.ontextupdate = ({ text }) => put(text);
    </script>`,
    'operate',
  );
  const ref = await refTo('editor');
  for (const value of ['new', '']) {
    const { done } = Object(await formInput({ ref, value }));
    assert.equal(await page.evaluate('drawn'), value);
    assert.match(done, /take a screenshot to check/);
  }
});

test('can only read pages of a read-only site', async () => {
  const { page, refTo, computer } = await createTestWriter(
    '<style>::-webkit-scrollbar { width: 15px }</style><button id=add>Add</button><p style="height: 9999px">',
    'read',
  );
  const ref = await refTo('add');
  await assert.rejects(computer({ action: 'left_click', ref }), { code: 'site-read-only' });
  await computer({ action: 'scroll', scroll_direction: 'down' });
  await eventually(async () => Number(await page.evaluate('scrollY')) > 0);
  const { image, width, viewport } = Object(await computer({ action: 'screenshot' }));
  assert.equal(image.mediaType, 'image/jpeg');
  // The screenshot does not contain the scroll bar, so its coordinates match the page.
  assert.equal(viewport.width, width);
});

test('refuses invalid keys, modifiers and coordinates', () => {
  assert.deepEqual(
    parseKeySequence(' ctrl+a  Enter ').map(({ press }) => press.key),
    ['a', 'Enter'],
  );
  assert.throws(() => parseKeySequence('a '.repeat(51)), /at most 50/);
  assert.throws(() => parseKeySequence(`${'a '.repeat(51)} nokey`), /"nokey" is not a key/);
  assert.equal(parseClickModifiers('Ctrl+Shift'), 10);
  assert.throws(() => parseClickModifiers(''), /may combine/);
  assert.deepEqual(coordinateArg([0, 100_000]), { x: 0, y: 100_000 });
  for (const wrong of [
    [1, 2, 3],
    ['1', 2],
    [100_000.5, 0],
  ]) {
    assert.throws(() => coordinateArg(wrong), { code: 'bad-request' });
  }
});

test('uploads only files of the session’s workspace', async (t: TestContext) => {
  const outside = folderWith(t, { 'notes.txt': 'secret' });
  const workspace = folderWith(t, { 'a.txt': 'a' });
  mkdirSync(join(workspace, 'folder'));
  symlinkSync(join(outside, 'notes.txt'), join(workspace, 'link.txt'));
  const find = (folder: string | undefined, paths: readonly string[]) =>
    workspaceUploadFiles(folder, paths, UPLOAD_ERRORS);
  assert.equal((await find(workspace, ['a.txt'])).length, 1);
  const cases = [
    [workspace, ['../notes.txt'], 'outside-workspace'],
    [workspace, [join(outside, 'notes.txt')], 'outside-workspace'],
    [workspace, ['link.txt'], 'outside-workspace'],
    [workspace, ['.'], 'outside-workspace'],
    [workspace, ['missing.txt'], 'bad-request'],
    [workspace, ['folder'], 'bad-request'],
    [workspace, [], 'bad-request'],
    [undefined, ['a.txt'], 'outside-workspace'],
  ] as const;
  for (const [folder, paths, code] of cases) {
    await assert.rejects(find(folder, paths), { code }, paths[0]);
  }
});
