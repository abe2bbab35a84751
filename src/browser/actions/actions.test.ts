import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { eventually } from '../../../tests/support/until.ts';
import { modifierBits } from '../../common/keys.ts';
import type { WriteAction } from '../../page-automation/index.ts';
import {
  AGENT_TABLE_ACTIONS,
  AgentBrowserError,
  captureInCssPixels,
  clickElement,
  confirmationTargetOf,
  elementBox,
  imageSize,
  inspectWriteTarget,
  keywordNamesOf,
  refOf,
  resolveElement,
} from '../../page-automation/index.ts';
import { createTestPages, type TestPage } from '../../page-automation/test-pages.ts';
import type { GuestAction } from './guest-host.ts';
import { AGENT_INPUT_ACTIONS } from './input-actions.ts';
import { AGENT_PAGE_ACTIONS } from './page-actions.ts';

const pages = createTestPages();
after(pages.end);
const ACTIONS = { ...AGENT_INPUT_ACTIONS, ...AGENT_PAGE_ACTIONS };

/** Runs an action, on the element that the expression returns if there is one. */
async function act(page: TestPage, name: string, element: string | undefined, values: object = {}) {
  const action = ACTIONS[name] as GuestAction;
  const ref = element === undefined ? {} : { ref: await page.refTo(element) };
  return Object(await page.run(action, { ...ref, ...values }));
}

/** Expression that waits until the page has rendered and messages between frames have arrived. */
const AFTER_RENDERING = 'new Promise((over) => setTimeout(over, 200))';

/** Adds a frame of another origin. The page knows only what the frame's script posts to it. */
async function addCrossOriginFrame(page: TestPage, script: string): Promise<void> {
  await page.evaluate(`new Promise((loaded) => {
    messages = [];
    onmessage = ({ data }) => messages.push(data);
    const frame = document.createElement('iframe');
    const srcdoc = ${JSON.stringify(`<input><script>${script}</script>`)};
    document.body.append(Object.assign(frame, { id: 'strange', sandbox: 'allow-scripts', srcdoc }));
    frame.onload = loaded;
  }).then(() => {})`);
}

test('replaces the whole content of a field', async () => {
  const page = await pages.open(`<input id=plain value=old><textarea id=long>old</textarea>
    <input id=number type=number value=1><input id=day type=date onchange="reported = value"><div id=editor contenteditable style="text-transform: uppercase"><p>one</p><p id=two>two</p></div>
    <div id=host></div><iframe id=frame srcdoc="<input value=old>"></iframe>
    <input id=secret type=password value=old><input id=off disabled><input id=tick type=checkbox>
    <input id=short maxlength=1><textarea id=sheet style="opacity: 0">old</textarea>
    <script>host.attachShadow({ mode: 'open' }).innerHTML = '<div contenteditable>old</div>'</script>`);
  const text = '新 ü "x"\\';
  const lines = { text: 'a\nb' };
  const split = await act(page, 'type', 'editor.firstChild', lines);
  assert.match(split.note, /its other lines are in new paragraphs/);
  await page.evaluate('editor.style = ""');
  const { note, value } = await act(page, 'type', 'host.shadowRoot.firstChild', lines);
  assert.deepEqual([note, value], [undefined, 'a\nb']);
  for (const element of [
    'plain',
    'long',
    'two',
    'editor',
    'host.shadowRoot.firstChild',
    'frame.contentDocument.querySelector("input")',
  ]) {
    const read = `(${element}).value ?? (${element}).textContent`;
    assert.equal((await act(page, 'type', element, { text })).value, text, element);
    assert.equal(await page.evaluate(read), text, element);
    assert.equal((await act(page, 'type', element, { text: '' })).value, '', element);
  }
  // Editors that keep their own text must see a key press. They undo other changes to the page.
  await page.evaluate('editor.onbeforeinput = (event) => { reported = event.inputType; }');
  await act(page, 'type', 'editor', { text: '' });
  assert.equal(await page.evaluate('reported'), 'deleteContentForward');
  // Many editors insert a text themselves, into the range that the event names.
  await page.evaluate(`editor.textContent = 'old', editor.onbeforeinput = (event) => {
    event.preventDefault();
    const [{ startContainer, startOffset, endContainer, endOffset }] = event.getTargetRanges();
    const range = new Range();
    range.setStart(startContainer, startOffset);
    range.setEnd(endContainer, endOffset);
    range.deleteContents();
    range.insertNode(new Text(event.data));
  }`);
  assert.equal((await act(page, 'type', 'editor', { text })).value, text);
  await page.evaluate('editor.innerHTML = "<p>one</p><ul><li>two</li></ul>"');
  for (const element of ['editor.querySelector("li")', 'editor']) {
    const { note } = await act(page, 'type', element, lines);
    assert.equal(note, 'The text was typed, but the field now holds "a b".');
  }
  await page.evaluate(`editor.innerHTML = '<p>one</p><p><br></p>';
    editor.onbeforeinput = (event) => event.preventDefault()`);
  const refused = await act(page, 'type', 'editor.lastChild', { text: 'one' });
  assert.match(refused.note, /the field is empty now/);

  // Searchable lists react only when a key is released.
  await page.evaluate(
    'plain.onkeyup = (event) => { reported = event.key + event.keyCode + plain.value; }',
  );
  for (const [typed, released] of [
    ['Bern', 'n78Bern'],
    ['好 😀', '😀0好 😀'],
  ] as const) {
    await act(page, 'type', 'plain', { text: typed });
    assert.equal(await page.evaluate('reported'), released);
  }

  assert.equal((await act(page, 'type', 'number', { text: '12' })).value, '12');
  assert.equal(
    (await act(page, 'type', 'short', { text })).note,
    'The text was typed, but the field now holds "新".',
  );
  assert.match((await act(page, 'type', 'sheet', { text })).note, /the field is invisible/);
  assert.equal(await page.evaluate('sheet.value'), text);
  assert.equal((await act(page, 'type', 'day', { text: '2024-05-31' })).value, '2024-05-31');
  await assert.rejects(act(page, 'type', 'day', { text: '31 May' }), { code: 'bad-request' });
  assert.deepEqual(await page.evaluate('[day.value, reported]'), ['2024-05-31', '2024-05-31']);
  assert.equal((await act(page, 'type', 'plain', { text: 'x'.repeat(501) })).value.length, 501);

  assert.equal((await act(page, 'type', 'secret', { text: '' })).value, '••••••');
  assert.equal(await page.evaluate('secret.value'), '');
  await assert.rejects(act(page, 'type', 'secret', { text }), { code: 'password-field' });
  for (const element of ['off', 'tick', 'document.body']) {
    await assert.rejects(act(page, 'type', element, { text }), { code: 'not-interactable' });
  }
});

test('replaces the text of editors that draw it themselves', async () => {
  const page = await pages.open(`<textarea id=helper></textarea><textarea id=copy>old</textarea>
    <textarea id=part aria-multiline=true spellcheck=false style="opacity: 0">ol</textarea>
    <div id=canvas tabindex=0></div><textarea id=cell style="opacity: 0"> </textarea><script>
      selected = '';
      put = (text) => { drawn = drawn.replace(selected, '') + text; selected = ''; };
      onkeydown = ({ key, ctrlKey, metaKey }) => {
        if (key === 'a' && (ctrlKey || metaKey)) selected = drawn;
        if (key === 'Delete') put('');
      };
      helper.oninput = () => { put(helper.value); helper.value = ''; };
      copy.onselect = () => { selected = drawn; };
      copy.oninput = () => put(copy.value);
      part.oninput = ({ data }) => { put(data?.replace('{', '{}') ?? ''); part.value = drawn.slice(0, 2); };
      part.addEventListener('compositionstart', () => { part.oninput = null; });
      part.addEventListener('compositionend', ({ data }) => { put(data); part.value = drawn.slice(0, 2); });
      canvas.editContext = new EditContext();
      canvas.editContext.ontextupdate = ({ text }) => put(text);
    </script>`);
  for (const element of ['helper', 'copy', 'part', 'canvas']) {
    await page.evaluate("drawn = 'old'");
    for (const text of ['new', '{newer}', '']) {
      await act(page, 'type', element, { text });
      assert.equal(await page.evaluate('drawn'), text, element);
    }
  }
  // In the field of a spreadsheet, the keys would delete all cells.
  await page.evaluate("drawn = 'cells'");
  await act(page, 'type', 'cell', { text: '' });
  assert.equal(await page.evaluate('drawn'), 'cells');
});

test('types without the keyboard, which the user may need meanwhile', async () => {
  const page = await pages.open('<input><textarea></textarea><div contenteditable>old</div>');
  const press = () => Promise.reject(new Error('The user is typing.'));
  const guest = { value: { ...page.tab.guest, press } };
  const context = {
    ...page,
    tab: Object.create(page.tab, { guest }),
    signal: new AbortController().signal,
  };
  for (const element of ['input', 'textarea', 'div']) {
    const values = { ref: await page.refTo(`document.querySelector('${element}')`), text: 'new' };
    assert.equal(Object(await AGENT_INPUT_ACTIONS.type?.(context, values)).value, 'new', element);
  }
});

test('types and presses nothing in another field that takes the focus', async () => {
  const page =
    await pages.open(`<input id=meant><input id=secret type=password><div id=editor contenteditable>a</div>
    <dialog id=box><input id=inside></dialog>`);
  const gone = await page.refTo('meant.cloneNode()');
  await page.evaluate('secret.focus()');
  await assert.rejects(act(page, 'type', undefined, { ref: gone, text: 'x' }), {
    code: 'stale-ref',
  });

  for (const change of [
    'meant.onfocus = () => secret.focus()',
    'box.showModal()',
    'meant.onfocus = () => { meant.onfocus = null; setTimeout(() => box.showModal()); }',
  ]) {
    await page.evaluate(`secret.blur(); ${change}`);
    const typed = act(page, 'type', 'meant', { text: 'x' });
    await assert.rejects(typed, { code: 'not-interactable' }, change);
    await page.evaluate('box.close()');
  }
  const values = '[meant.value, secret.value, editor.innerText]';
  assert.deepEqual(await page.evaluate(values), ['', '', 'a']);
  // A page that moves the focus on later changes nothing.
  await page.evaluate('meant.onfocus = editor.onfocus = () => setTimeout(() => secret.focus())');
  for (const element of ['meant', 'editor']) await act(page, 'type', element, { text: 'x' });
  assert.deepEqual(await page.evaluate(values), ['x', '', 'x']);

  // The user types in the conversation while the page has the keyboard focus for the agent's input.
  await page.evaluate(`meant.onfocus = null; meant.focus(); seen = [];
    meant.onkeydown = ({ key }) => { seen.push(key); }`);
  const { guest } = page.tab;
  const stray = () => guest.press({ key: 'Enter', modifiers: [], text: '\r' });
  const shared: typeof guest = {
    ...guest,
    press: (key) => stray().then(() => guest.press(key)),
  };
  const tab = Object.create(page.tab, { guest: { value: shared } });
  const { signal } = new AbortController();
  await AGENT_INPUT_ACTIONS.press_key?.({ host: page.host, tab, signal }, { key: 'End' });
  assert.deepEqual(await page.evaluate('seen'), ['End']);

  // The agent's input waits while the user types elsewhere, and the page changes meanwhile.
  const pressWhile = async (change: () => Promise<unknown>) => {
    const waiting: typeof guest = {
      ...guest,
      press: (key, lastCheck) => change().then(() => guest.press(key, lastCheck)),
    };
    const tab = Object.create(page.tab, { guest: { value: waiting } });
    await AGENT_INPUT_ACTIONS.press_key?.({ host: page.host, tab, signal }, { key: 'y' });
  };
  const field = 'document.querySelector("input")';
  await addCrossOriginFrame(
    page,
    `onfocus = () => ${field}.focus(); ${field}.oninput = () => parent.postMessage('typed', '*')`,
  );
  const passOn = () =>
    page.evaluate(`strange.focus(); strange.contentWindow.focus(); ${AFTER_RENDERING}`);
  await assert.rejects(pressWhile(passOn), { code: 'not-interactable' });
  await page.evaluate(AFTER_RENDERING);
  assert.deepEqual(await page.evaluate('messages'), []);
  const moveOn = () => page.show('<input id=next autofocus>');
  await assert.rejects(pressWhile(moveOn), { code: 'stale-ref' });
  assert.equal(await page.evaluate('next.value'), '');
});

test('presses keys in the focused element, except in secret fields', async () => {
  const page = await pages.open(`<form onsubmit="event.preventDefault(); sent = plain.value">
      <input id=plain><input name=otp_code id=code><input id=recipe name=potpourri>
      <input id=list role=combobox autocomplete=new-password><input id=fresh autocomplete=new-password><button></form>
    <div id=host></div><div id=vault></div><iframe id=frame srcdoc="<input type=password>"></iframe>
    <input id=meeting aria-label="Meeting password">
    <script>host.attachShadow({ mode: 'open' }).innerHTML = '<input autocomplete=one-time-code>';
      kept = vault.attachShadow({ mode: 'closed' });
      kept.innerHTML = '<input><input type=password>'</script>`);
  const press = async (element: string, key: string) => {
    await page.evaluate(`(${element}).focus()`);
    return act(page, 'press_key', undefined, { key });
  };
  await press('plain', 'a');
  await press('plain', 'Shift+B');
  await press('plain', 'Enter');
  assert.equal(await page.evaluate('sent'), 'aB');
  await press('plain', 'Tab');
  assert.equal(await page.evaluate('document.activeElement.id'), 'code');
  await page.evaluate('plain.onkeydown = ({ code, keyCode }) => { pressed = [code, keyCode]; }');
  await press('plain', '.');
  assert.deepEqual(await page.evaluate('pressed'), ['Period', 190]);
  await press('recipe', '1');
  await press('meeting', '1');
  await press('list', 'ArrowDown');
  await press('kept.firstChild', '1');
  assert.equal(await page.evaluate('kept.firstChild.value'), '1');

  for (const element of [
    'code',
    'fresh',
    'host.shadowRoot.firstChild',
    'kept.lastChild',
    'frame.contentDocument.querySelector("input")',
  ]) {
    await assert.rejects(press(element, '1'), { code: 'password-field' }, element);
    assert.equal(await page.evaluate(`(${element}).value`), '');
  }
  await assert.rejects(press('plain', 'Hyper+a'), { code: 'bad-request' });

  await page.evaluate('document.activeElement.blur()');
  await press('document.body', 'Escape');
  await page.evaluate('plain.value = ""');
  assert.equal(
    (await act(page, 'type', 'plain', { text: 'by Enter', submit: true })).value,
    'by Enter',
  );
  assert.equal(await page.evaluate('sent'), 'by Enter');
});

test('sends the same events as a mouse', async () => {
  const page =
    await pages.open(`<p style="height: 2000px"></p><button id=far>far</button><i id=none hidden></i>
    <script>
      seen = [];
      for (const type of ['mousedown', 'click', 'dblclick', 'contextmenu']) {
        far.addEventListener(type, ({ buttons, detail }) => seen.push([type, buttons, detail].join(' ')));
      }
    </script>`);
  await act(page, 'click', 'far');
  await act(page, 'click', 'far', { doubleClick: true });
  await act(page, 'click', 'far', { button: 'right' });
  assert.deepEqual(await page.evaluate('seen'), [
    ...['mousedown 1 1', 'click 0 1'],
    ...['mousedown 1 1', 'click 0 1', 'mousedown 1 2', 'click 0 2', 'dblclick 0 2'],
    ...['mousedown 2 1', 'contextmenu 2 0'],
  ]);
  await page.evaluate(
    'seen = []; far.onclick = ({ shiftKey, ctrlKey }) => seen.push([shiftKey, ctrlKey])',
  );
  const { host, tab } = page;
  const { signal } = new AbortController();
  const far = refOf(tab, { ref: await page.refTo('far') });
  const { x, y } = await elementBox({ host, tab, signal }, far);
  const thrice = { button: 'left', count: 3, modifiers: modifierBits(['shift']) } as const;
  const element = await resolveElement({ host, tab, signal }, far);
  await clickElement({ host, tab, signal }, element, { x, y }, thrice);
  assert.deepEqual(await page.evaluate('[seen.at(-1), seen.filter(Array.isArray).length]'), [
    [true, false],
    3,
  ]);

  await assert.rejects(act(page, 'click', 'none'), {
    code: 'not-interactable',
    message: /not visible/,
  });
  await assert.rejects(act(page, 'click', 'far', { button: 'other' }), { code: 'bad-request' });
  const elsewhere = { code: 'stale-ref', message: /changed to another site/ };
  await assert.rejects(act(page, 'click', 'far', { expectHost: 'a.test' }), elsewhere);
});

test('clicks the requested element or nothing', async () => {
  const page = await pages.open(`<style>body { margin: 0 } header { position: sticky; top: 0 }
      .cover { position: absolute; inset: 0 } .box { position: relative; width: 300px }</style>
    <header id=head>Menu<br>Menu</header><p style="height: 1500px"></p>
    <button id=under>under the header</button>
    <div class=box><button id=part style="width: 300px">part</button>
      <b class=cover style="width: 200px">over it</b></div>
    <p style="width: 9em; font: 16px monospace">123456 <a id=lines href="#a">7 9</a></p>
    <label class=box><input id=tick type=checkbox><b class=cover>Yes</b></label>
    <button class=box><img id=icon alt=icon><b class=cover></b></button>
    <div class=box><button id=covered>safe</button><b id=cover class=cover>pay</b></div>
    <div class=box onmouseenter="menu.hidden = false"><button id=opens>more</button>
      <b id=menu class=cover hidden>pay</b></div>
    <button id=dead style="pointer-events: none">dead</button><button id=off disabled>off</button>
    <div class=box><input id=chosen><b id=face class=cover>Lucy</b></div>
    <div id=around><input id=day readonly style="pointer-events: none"></div>
    <div id=group>Sales<p id=entry>Orders<p>Offers</div>
    <div id=row class=box><i style="pointer-events: none">Sales of this year</i>
      <b class=cover style="left: 50px">x</b></div>
    <iframe id=small style="padding: 9px; transform: scale(0.5)" srcdoc="<button onclick='top.got.push(7)'>"></iframe>
    <div class=box><iframe id=shut srcdoc="<button>safe"></iframe><b class=cover></b></div><p style="height: 1500px"></p>
    <script>
      got = [];
      addEventListener('click', ({ target }) => got.push(target.id || target.parentElement.id || 'cover'));
    </script>`);
  await page.evaluate('scrollTo(0, under.offsetTop)');
  for (const element of ['under', 'part', 'lines']) {
    await act(page, 'click', element);
    assert.equal(await page.evaluate('got.pop()'), element);
  }
  await act(page, 'click', 'tick');
  assert.equal(await page.evaluate('tick.checked'), true);
  await act(page, 'click', 'icon');
  for (const [field, seen] of Object.entries({ chosen: 'face', day: 'around' })) {
    await act(page, 'click', field);
    assert.equal(await page.evaluate('got.pop()'), seen);
  }

  // Other elements cover the middle of these texts, or of the elements around them.
  for (const [element, text] of [
    ['group', 'group.firstChild'],
    ['row', 'row.firstChild.firstChild'],
  ]) {
    await act(page, 'click', text);
    assert.equal(await page.evaluate('got.pop()'), element);
  }
  await act(page, 'click', 'small.contentDocument.querySelector("button")');
  assert.equal(await page.evaluate('got.pop()'), 7);

  await page.evaluate('got = []');
  const inFrame = 'shut.contentDocument.querySelector("button")';
  for (const element of ['covered', 'opens', 'dead', 'off', inFrame]) {
    const refused = { code: 'not-interactable', message: /cannot be clicked/ };
    await assert.rejects(act(page, 'click', element), refused, element);
  }
  assert.deepEqual(await page.evaluate('got'), []);
});

test('clicks nothing else if the page changes during a click', async () => {
  const page = await pages.open(`<style>button { display: block; height: 30px }</style>
    <div id=list><button id=first>delete 1</button><button id=second>delete 2</button></div>
    <script>got = []; list.onclick = list.onmousedown = ({ type, target }) => got.push(type + target.id)</script>`);
  const addButton = () => page.evaluate('list.prepend(document.createElement("button"))');
  const clickWhile = async (moment: string, change: () => Promise<unknown> = addButton) => {
    const { command } = page.host;
    const host: typeof page.host = {
      ...page.host,
      async command(tab, method, parameters, signal) {
        const isNow = Object(parameters).type === moment;
        if (isNow) await change();
        return command(tab, method, parameters, signal);
      },
    };
    const values = { ref: await page.refTo('second') };
    return (ACTIONS.click as GuestAction)(
      { host, tab: page.tab, signal: new AbortController().signal },
      values,
    );
  };
  await clickWhile('mouseReleased');
  assert.deepEqual(await page.evaluate('got.splice(0)'), ['mousedownsecond', 'clicksecond']);
  const missed = { code: 'not-interactable', message: /moved before/ };
  await assert.rejects(clickWhile('mousePressed'), missed);
  assert.deepEqual(await page.evaluate('got'), []);

  // The page does not see events in a frame of another site.
  await addCrossOriginFrame(page, "onclick = () => parent.postMessage('pay', '*')");
  await page.evaluate(
    'strange.style = "position: fixed; inset: 0 5000px 0 -5000px; width: 100%; height: 100%"',
  );
  const cover = () => page.evaluate(`strange.style.inset = 0; ${AFTER_RENDERING}`);
  await assert.rejects(clickWhile('mousePressed', cover), missed);
  await page.evaluate(AFTER_RENDERING);
  assert.deepEqual(await page.evaluate('strange.remove(); [got, messages]'), [[], []]);

  // The same applies to the next page.
  const next = `<button style="position: fixed; inset: 0" onclick="got = 1">pay</button>
    <script>got = 0</script>`;
  const moveOn = () => page.show(next);
  await assert.rejects(clickWhile('mousePressed', moveOn), { code: 'stale-ref' });
  assert.equal(await page.evaluate('got'), 0);
});

test('reports that a click may have happened if the page does not respond', async () => {
  const page = await pages.open('<button id=order>Order</button>');
  const command: typeof page.host.command = async (tab, method, parameters, signal) => {
    const response = await page.host.command(tab, method, parameters, signal);
    if (Object(parameters).type !== 'mouseReleased') return response;
    throw new AgentBrowserError('timeout', 'try again');
  };
  const ref = await page.refTo('order');
  const { signal } = new AbortController();
  const clicked = AGENT_INPUT_ACTIONS.click?.(
    { host: { ...page.host, command }, tab: page.tab, signal },
    { ref },
  );
  await assert.rejects(Promise.resolve(clicked), { code: 'timeout', message: /before you try/ });
});

test('accepts clicks of the user again if the agent is disconnected by its own click', async () => {
  const page = await pages.open(
    '<button id=mail>Mail</button><button id=other onclick="got = 1">Other</button><script>got = 0</script>',
  );
  let isCutOff = false;
  const command: typeof page.host.command = async (tab, method, parameters, signal) => {
    if (isCutOff) throw new Error('Detached while handling command.');
    const response = await page.host.command(tab, method, parameters, signal);
    isCutOff = Object(parameters).type === 'mouseReleased';
    return response;
  };
  const values = { ref: await page.refTo('mail') };
  const { signal } = new AbortController();
  await AGENT_INPUT_ACTIONS.click?.(
    { host: { ...page.host, command }, tab: page.tab, signal },
    values,
  );
  const middle = `(({ x, y }) => ({ x: x + 5, y: y + 5 }))(other.getBoundingClientRect())`;
  const mouse = { ...Object(await page.evaluate(middle)), button: 'left', clickCount: 1 };
  await eventually(async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.host.command(page.tab, 'Input.dispatchMouseEvent', { ...mouse, type }, signal);
    }
    return (await page.evaluate('got')) === 1;
  });
});

test('does not trust functions that the page has replaced', async () => {
  const page =
    await pages.open(`<form><input name=type><input id=secret type=password><button>Pay</button></form>
    <img name=activeElement><table><tr><td>1</table><script>
      Element.prototype.matches = () => false;
      Element.prototype.closest = () => null;
      Array.prototype.includes = Array.prototype.map = () => { throw new Error('mine'); };
      Object.defineProperty(HTMLInputElement.prototype, 'type', { value: 'text' });
      secret.focus();
    </script>`);
  const isSecret = { code: 'password-field' };
  await assert.rejects(act(page, 'type', 'secret', { text: 'x' }), isSecret);
  await assert.rejects(act(page, 'press_key', undefined, { key: 'x' }), isSecret);
  const ref = await page.refTo('document.querySelector("button")');
  const { signal } = new AbortController();
  const target = await inspectWriteTarget({ host: page.host, tab: page.tab, signal }, 'click', {
    ref,
  });
  assert.partialDeepStrictEqual(target, { submitsForm: true, submitter: 'Pay' });
  assert.equal(Object(await page.run(AGENT_TABLE_ACTIONS.list_tables)).tables.length, 1);
});

test('describes the element of a write, and whether the write submits a form', async () => {
  const page = await pages.open(`<form>
      <input id=search aria-label="确认"><textarea id=note></textarea><input id=tick type=checkbox>
      <button id=plain type=button>Plain <i id=icon>i</i></button><button id=go aria-label=Go><b id=inner>Search  now</b></button>
    </form><label id=harmless for=go>More</label><label id=calm for=alone>Less</label><input id=sly type=button value=Pay aria-label=Read><button id=alone>Alone</button><form id=apart><input id=code></form><button form=apart>Pay</button>
    <ul><li id=item>Pay</li></ul><i id=bin title=Remove>\ue640</i><a href="#pay">Pay <i id=inLink>now</i></a><select id=choice><option>Pay</select><div id=message contenteditable>Pay</div><a title=Pay> <img id=picture></a>
    <iframe id=own title=Own srcdoc=""></iframe><iframe id=strange title=Checkout sandbox></iframe>`);
  const cases: readonly (readonly [
    write: WriteAction,
    element: string,
    values: object,
    submits: boolean,
    names: readonly string[],
  ])[] = [
    ['click', 'inner', {}, true, ['Search now', 'Go']],
    ['click', 'go', {}, true, ['Go', 'Search now']],
    ['click', 'plain', {}, false, ['Plain i']],
    ['click', 'icon', {}, false, ['i', 'Plain i']],
    ['click', 'alone', {}, false, ['Less', 'Alone']],
    ['click', 'harmless', {}, true, ['More', 'Go']],
    ['click', 'calm', {}, false, ['Less', 'Alone']],
    ['click', 'item', {}, false, ['Pay']],
    ['click', 'item.firstChild', {}, false, ['Pay']],
    ['click', 'bin', {}, false, ['Remove', '\ue640']],
    ['click', 'sly', {}, false, ['Read', 'Pay']],
    ['click', 'inLink', {}, false, ['now', 'Pay now']],
    ['click', 'picture', {}, false, ['Pay']],
    ['click', 'choice', {}, false, []],
    ['click', 'message', {}, false, []],
    ['click', 'own', {}, true, ['Own']],
    ['click', 'strange', {}, true, ['Checkout']],
    ['press_key', 'strange', { key: 'Enter' }, true, ['Checkout']],
    ['type', 'search', { submit: true }, true, ['Go']],
    ['type', 'search', {}, false, []],
    ['press_key', 'search', { key: 'Enter' }, true, ['Go']],
    ['press_key', 'code', { key: 'Enter' }, true, ['Pay']],
    ['press_key', 'note', { key: 'Enter' }, false, []],
    ['press_key', 'note', { key: 'Control+Enter' }, true, ['Go']],
    ['press_key', 'tick', { key: 'Enter' }, true, ['Go']],
    ['press_key', 'tick', { key: 'Space' }, false, []],
    ['press_key', 'plain', { key: 'Enter' }, false, ['Plain i']],
  ];
  const { host, tab } = page;
  const { signal } = new AbortController();
  for (const [write, element, more, submits, names] of cases) {
    const values = { ...more, ref: await page.refTo(element) };
    await page.evaluate(`${element}.focus?.()`);
    const target = await inspectWriteTarget({ host, tab, signal }, write, values);
    const found = [target.submitsForm, keywordNamesOf(write, values, target)];
    assert.deepEqual(found, [submits, names], `${write} ${element}`);
  }

  const go = { ref: await page.refTo('go') };
  const same = await inspectWriteTarget({ host, tab, signal }, 'click', go);
  assert.equal(
    (await inspectWriteTarget({ host, tab, signal }, 'click', go)).identity,
    same.identity,
  );
  const confirmed = () =>
    inspectWriteTarget({ host, tab, signal }, 'click', go).then((target) =>
      confirmationTargetOf('click', go, target),
    );
  const agreed = await confirmed();
  assert.equal(await confirmed(), agreed);
  await page.evaluate('go.ariaLabel = "Go for more"');
  assert.notEqual(await confirmed(), agreed);
  await page.evaluate('go.replaceWith(go.cloneNode(true))');
  const next = { ref: await page.refTo('go') };
  assert.notEqual(
    (await inspectWriteTarget({ host, tab, signal }, 'click', next)).identity,
    same.identity,
  );

  assert.deepEqual(await act(page, 'describe', 'inner', { action: 'click' }), {
    url: tab.guest.address,
    host: '127.0.0.1',
    role: 'generic',
    name: 'Search now',
    password: false,
    highRisk: null,
  });
  await assert.rejects(act(page, 'describe', 'go', { action: 'scroll' }), { code: 'bad-request' });
});

test('selects options by label or value', async () => {
  const page =
    await pages.open(`<select id=one><option value=a>Apple<option value=Apple>Pear<option>Plum<option disabled>Fig</select>
    <select id=many multiple><option selected>1<option>2<option>3</select><select id=off disabled></select>
    <script>one.onchange = () => { changed = one.value }</script>`);
  const choose = (element: string, ...values: string[]) =>
    act(page, 'select_option', element, { values });
  assert.deepEqual((await choose('one', 'Plum')).selected, ['Plum']);
  assert.equal(await page.evaluate('changed'), 'Plum');
  assert.deepEqual((await choose('many', '2', '3')).selected, ['2', '3']);
  await assert.rejects(choose('one', 'Apple'), {
    code: 'bad-request',
    message: /\["Apple","Pear"\]$/,
  });
  await assert.rejects(choose('one', 'Fig'), {
    code: 'bad-request',
    message: /\["Apple","Pear","Plum"\]$/,
  });
  await assert.rejects(choose('one'), { code: 'bad-request' });
  await assert.rejects(choose('off', 'a'), { code: 'not-interactable' });
  await assert.rejects(choose('document.body', 'a'), { code: 'not-interactable' });
});

test('uploads only files of the workspace', async (t) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvane-upload-')));
  t.after(() => rmSync(folder, { recursive: true }));
  const root = join(folder, 'work');
  mkdirSync(root);
  for (const name of ['work/a.txt', 'work/..b', 'secret']) writeFileSync(join(folder, name), name);
  symlinkSync(join(folder, 'secret'), join(root, 'link'));

  const page = await pages.open(`<label id=label>Send <input type=file></label>
    <input id=many type=file multiple><input id=folder type=file webkitdirectory><p id=none>None</p>
    <div><button id=attach onclick="nextElementSibling.click()">Attach</button><input id=hidden type=file hidden></div>
    <form onsubmit="document.title = 'sent'"><label for=photo>Profile photo</label><input id=photo type=file>
      <button id=elsewhere type=button onclick="many.click()">Elsewhere</button>
      <button id=contract onclick="many.click()"><i id=icon>Attach contract</i></button>
      <button id=menu onclick="event.preventDefault()">Attach contract …</button>
      <button id=plain>Add</button><input id=send type=submit></form>
    <fieldset id=both><input type=file><input type=file></fieldset>
    <div id=area><input type=file webkitdirectory><input id=dropped type=file></div>
    <div id=zone role=button onclick="event.target === zone && second.click()">Drop files here
      <input type=file hidden><input id=second type=file hidden></div>
    <p><a id=created href="#">Created</a></p><script>created.onclick = () => {
      const choose = Object.assign(document.createElement('input'), { type: 'file' });
      choose.onchange = () => { document.title = choose.files[0].name; };
      choose.oncancel = () => { document.title = 'cancelled'; };
      choose.click();
    }</script>`);
  Object.assign(page.tab, { workspaceKey: `cwd:${root}` });
  const upload = (element: string, ...names: string[]) =>
    act(page, 'file_upload', element, {
      workspaceRoot: root,
      paths: names.map((name) => join(root, name)),
    });
  assert.deepEqual((await upload('label', 'a.txt')).files, ['a.txt']);
  assert.deepEqual((await upload('many', 'a.txt', '..b')).files, ['a.txt', '..b']);
  assert.equal(await page.evaluate('label.control.files[0].text()'), 'work/a.txt');
  await upload('attach', 'a.txt');
  assert.equal(await page.evaluate('hidden.files.length'), 1);

  const confirmed: string[] = [];
  Object.assign(page.host, {
    assertConfirmed: async (_tab: unknown, action: string) => void confirmed.push(action),
  });
  for (const button of ['elsewhere', 'contract', 'icon']) {
    await page.evaluate('many.value = ""');
    assert.equal((await upload(button, 'a.txt', '..b')).note, undefined);
    assert.deepEqual(await page.evaluate('[many.files.length, photo.files.length]'), [2, 0]);
  }
  // These buttons open no dialog, and the form must not be sent without the file.
  for (const button of ['plain', 'send']) {
    await page.evaluate('photo.value = ""');
    assert.match((await upload(button, 'a.txt')).note, /in the field "Profile photo" beside/);
    assert.equal(await page.evaluate('document.title + photo.files.length'), '1');
  }
  // A form with an invalid field is not submitted, either.
  await page.evaluate('photo.value = ""; photo.required = true');
  assert.match((await upload('plain', 'a.txt')).note, /in the field "Profile photo" beside/);
  await upload('area', 'a.txt');
  assert.equal(await page.evaluate('dropped.files.length'), 1);
  await upload('zone', 'a.txt');
  assert.equal(await page.evaluate('second.files.length'), 1);
  await upload('created', '..b');
  assert.equal(await page.evaluate('document.title'), '..b');
  await upload('many', 'a.txt');
  assert.deepEqual(confirmed, [
    ...['click', 'click', 'click'],
    ...['click', 'file_upload', 'click', 'file_upload'],
    ...['click', 'click', 'file_upload'],
  ]);

  const refused = {
    'takes one file': ['label', 'a.txt', '..b'],
    'link is outside': ['many', 'link'],
    'secret is outside': ['many', '../secret'],
    'missing is not an existing file': ['many', 'missing'],
    'work is outside': ['many', '.'],
    'accepts only folders': ['folder', 'a.txt'],
    'opened no file dialog': ['none', 'a.txt'],
    // This button opens a menu, and does not submit the form of the photo.
    'a click on it opened no file dialog': ['menu', 'a.txt'],
    'contains 2 file fields': ['both', 'a.txt'],
  } satisfies Record<string, [element: string, ...names: string[]]>;
  for (const [reason, [element = '', ...names]] of Object.entries(refused)) {
    await assert.rejects(upload(element, ...names), { message: new RegExp(reason) });
  }
  const elsewhere = { workspaceRoot: folder, paths: [join(folder, 'secret')] };
  await assert.rejects(act(page, 'file_upload', 'many', elsewhere), {
    message: /not this session's workspace folder/,
  });
});

test('scrolls, waits and goes back', async () => {
  const page = await pages.open('<title>first</title><p style="height: 5000px">');
  const scrolled = await act(page, 'scroll', undefined, { deltaY: 300 });
  assert.deepEqual([scrolled.scrollY, scrolled.note], [300, undefined]);
  assert.match((await act(page, 'scroll', undefined, { deltaY: -100, deltaX: 5 })).title, /first/);
  await act(page, 'scroll', undefined, { deltaY: 100_000 });
  assert.match((await act(page, 'scroll', undefined, { deltaY: 1 })).note, /did not move/);
  await assert.rejects(act(page, 'scroll', undefined, { deltaX: 100_001, deltaY: 'x' }), {
    message: /^deltaX/,
  });

  await page.show(
    '<title>second</title><p id=p>Loading</p><script>setTimeout(() => p.append(" done"), 300)</script>',
  );
  await act(page, 'wait_for', undefined, { text: 'done' });
  const both = { text: 'never', textGone: 'Loading', time: 0 };
  await assert.rejects(act(page, 'wait_for', undefined, both), {
    code: 'timeout',
    message: /^the text "never" did not appear within 0 s/,
  });
  await assert.rejects(act(page, 'wait_for', undefined, {}), { code: 'bad-request' });
  await page.evaluate(
    `p.attachShadow({ mode: 'open' }).innerHTML = '<b>drawn</b><style>b {}</style>';
      document.body.insertAdjacentHTML('beforeend', '<iframe></iframe><iframe height=0></iframe>');
      frames[0].document.body.append('framed');
      frames[1].document.body.append('unseen')`,
  );
  await act(page, 'wait_for', undefined, { text: 'drawn', textGone: 'b {}' });
  await act(page, 'wait_for', undefined, { text: 'framed', textGone: 'unseen' });

  await page.refTo('p');
  await act(page, 'navigate_back', undefined);
  await act(page, 'wait_for', undefined, { textGone: 'done' });
  assert.equal(page.tab.refs.size, 0);
  assert.match((await act(page, 'navigate_back', undefined)).note, /no previous page/);
});

test('takes screenshots in the size of the page, or smaller to meet a limit', async () => {
  const page =
    await pages.open(`<style>body { margin: 0; background: linear-gradient(red, blue) }</style>
    <p style="height: 1500px"></p><div id=box style="width: 300px; height: 100px; border: 5px solid"></div>
    <p style="height: 1500px"></p>`);
  const size = await page.evaluate('({ width: innerWidth, height: innerHeight })');
  const whole = await act(page, 'screenshot', undefined);
  assert.partialDeepStrictEqual(whole, { mediaType: 'image/png' });
  assert.deepEqual(imageSize(Buffer.from(whole.data, 'base64')), {
    width: whole.width,
    height: whole.height,
  });
  assert.ok(Math.abs(whole.width - Object(size).width) < 20);

  const { host, tab } = page;
  const { signal } = new AbortController();
  const ref = await page.refTo('box');
  for (const part of [
    await act(page, 'screenshot', undefined, { ref, type: 'jpeg' }),
    await captureInCssPixels({ host, tab, signal }, { ref, type: 'jpeg' }),
  ]) {
    assert.partialDeepStrictEqual(part, { mediaType: 'image/jpeg', width: 310, height: 110 });
  }
  assert.equal(await page.evaluate('scrollY'), 0);

  // A right-to-left page that is wider than the window.
  await page.show(`<html dir=rtl><div id=far style="margin-right: 2000px; width: 50px; height: 50px;
    background: lime"></div><p style="width: 3000px"></p>`);
  await page.evaluate('scrollTo(-100, 0)');
  const far = { ref: await page.refTo('far') };
  for (const { data } of [
    await act(page, 'screenshot', undefined, far),
    await captureInCssPixels({ host, tab, signal }, far),
  ]) {
    const colour = `createImageBitmap(new Blob([Uint8Array.from(atob('${data}'), (byte) => byte.charCodeAt())]))
      .then((picture) => {
        const canvas = new OffscreenCanvas(50, 50).getContext('2d');
        canvas.drawImage(picture, 0, 0);
        return [...canvas.getImageData(25, 25, 1, 1).data];
      })`;
    assert.deepEqual(await page.evaluate(colour), [0, 255, 0, 255]);
    assert.equal(await page.evaluate('scrollX'), -100);
  }

  const small = await captureInCssPixels({ host, tab, signal }, { type: 'jpeg', maxBytes: 2000 });
  assert.ok(small.width < whole.width && Buffer.from(small.data, 'base64').length <= 2000);
  await assert.rejects(act(page, 'screenshot', undefined, { maxBytes: 1 }), {
    code: 'capture-too-large',
  });
  await assert.rejects(act(page, 'screenshot', undefined, { maxBytes: 1.5 }), {
    code: 'bad-request',
  });
});
