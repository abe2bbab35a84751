import { STARTUP_FAILURE_ACTIONS } from '../account/channels.ts';
import { textsIn } from '../common/language.ts';
import type { ActionOutcome } from '../shell/channels.ts';
import { copyText, element, offer, pressOnReturn, query, say, showIcon } from './page.ts';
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
  setTimeout(() => say('progress', texts.stillStarting), STILL_STARTING_AFTER_MS);
}

async function showFailure(): Promise<void> {
  const bridge = window.ravkStartupFailure;
  const model = await bridge?.model().catch(() => undefined);
  if (!bridge || !model) return showSplash(texts.failed);
  document.title = model.title;
  showIcon();
  say('title', model.title);
  say('summary', model.summary);
  say('hint', model.hint);
  say('notice', model.retriedNotice);
  say('details-label', model.detailsLabel);
  const { message, logTail } = model.details;
  say('message', message);
  say('log', logTail.join('\n'));
  element('details', HTMLElement).addEventListener('toggle', () => {
    element('evidence', HTMLElement).scrollIntoView({ block: 'nearest' });
  });
  say('copy', texts.copyDetails);
  element('copy', HTMLButtonElement).addEventListener('click', () => {
    const copied = copyText([message, ...logTail].join('\n'));
    say('copy', copied ? texts.copied : texts.copyFailed);
  });
  const { retry, exportDiagnostics, quit } = model.actions;
  const labels = { retry, 'export-diagnostics': exportDiagnostics, quit };
  for (const action of STARTUP_FAILURE_ACTIONS) {
    offer(action, labels[action], async () => {
      const outcome: ActionOutcome = await bridge.action(action).catch(() => ({ ok: false }));
      const { ok, message, tone = 'error' } = outcome;
      element('notice', HTMLElement).dataset.tone = tone;
      say('notice', message ?? (ok ? undefined : model.actionFailedNotice));
      return ok && action === 'quit';
    });
  }
  element('failure', HTMLElement).hidden = false;
  pressOnReturn('retry');
}

function showSplash(text: string): void {
  element('splash', HTMLElement).hidden = false;
  say('progress', text);
}
