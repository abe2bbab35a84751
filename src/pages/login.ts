import type { LoginViewModel } from '../account/sign-in-page.ts';
import { began, element, offer, query, say, showIcon } from './page.ts';

/** Built by the app for this very page. */
const model: LoginViewModel = JSON.parse(query.get('state') ?? '{}');
const waiting = model.stage === 'waiting';

document.documentElement.lang = model.locale;
document.title = model.heading;
showIcon();
say('heading', model.heading);
say('summary', model.summary);
element('start', HTMLElement).hidden = waiting;
element('waiting', HTMLElement).hidden = !waiting;

// The app answers a start and a cancellation by drawing this page anew.
const login = window.ravkLogin;
offer(
  'start',
  { label: model.primaryLabel, busyLabel: model.primaryBusyLabel },
  async () => login !== undefined && began(login.start()),
);
offer(
  'cancel',
  { label: model.cancelLabel, busyLabel: model.cancelLabel },
  async () => login !== undefined && began(login.cancel()),
);
offer('copy-link', { label: model.copyLinkLabel, busyLabel: model.copyLinkLabel }, async () => {
  const copied = login !== undefined && (await began(login.copyLink()));
  say('outcome', copied ? model.copiedNotice : model.copyFailedNotice);
  return false;
});
say('notice', login ? model.notice : model.bridgeMissingNotice);

// Return signs in; pressed twice, it must not cancel what the first press began.
element(waiting ? 'heading' : 'start', HTMLElement).focus();
