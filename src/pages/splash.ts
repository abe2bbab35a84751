import { STARTUP_FAILURE_ACTIONS } from '../account/page-api.ts';
import { textsIn } from '../common/language.ts';
import type { ActionOutcome } from '../shell/page-api.ts';
import {
  bindBusyButton,
  clickOnEnter,
  copyText,
  element,
  query,
  setElementText,
  showIcon,
} from './page.ts';
import { splashTexts } from './texts.ts';

const STILL_STARTING_AFTER_MS = 12_000;

const locale = query.get('locale') === 'en' ? 'en' : 'zh';
const texts = textsIn(splashTexts, locale);
document.documentElement.lang = locale;

if (query.get('view') === 'failure') void showFailure();
else showProgress();

function showProgress(): void {
  const waits = new Map([
    ['leaving', texts.leaving],
    ['backing-up', texts.backingUp],
  ]);
  const text = waits.get(query.get('progress') ?? '') ?? texts.starting;
  showSplash(text);
  element('mark', HTMLElement).classList.add('turning');
  if (text !== texts.starting) return;
  setTimeout(() => setElementText('progress', texts.stillStarting), STILL_STARTING_AFTER_MS);
}

async function showFailure(): Promise<void> {
  const bridge = window.ravkStartupFailure;
  const model = await bridge?.model().catch(() => undefined);
  if (!bridge || !model) return showSplash(texts.failed);
  document.title = model.title;
  showIcon();
  setElementText('title', model.title);
  setElementText('summary', model.summary);
  setElementText('hint', model.hint);
  setElementText('notice', model.retriedNotice);
  setElementText('details-label', model.detailsLabel);
  const { message, logTail } = model.details;
  setElementText('message', message);
  setElementText('log', logTail.join('\n'));
  element('details', HTMLElement).addEventListener('toggle', () => {
    element('evidence', HTMLElement).scrollIntoView({ block: 'nearest' });
  });
  setElementText('copy', texts.copyDetails);
  element('copy', HTMLButtonElement).addEventListener('click', () => {
    const copied = copyText([message, ...logTail].join('\n'));
    setElementText('copy', copied ? texts.copied : texts.copyFailed);
  });
  const { retry, exportDiagnostics, quit } = model.actions;
  const labels = { retry, 'export-diagnostics': exportDiagnostics, quit };
  for (const action of STARTUP_FAILURE_ACTIONS) {
    bindBusyButton(action, labels[action], async () => {
      const outcome: ActionOutcome = await bridge.action(action).catch(() => ({ ok: false }));
      const { ok, message, tone = 'error' } = outcome;
      element('notice', HTMLElement).dataset.tone = tone;
      setElementText('notice', message ?? (ok ? undefined : model.actionFailedNotice));
      return ok && action === 'quit';
    });
  }
  element('failure', HTMLElement).hidden = false;
  clickOnEnter('retry');
}

function showSplash(text: string): void {
  element('splash', HTMLElement).hidden = false;
  setElementText('progress', text);
}
