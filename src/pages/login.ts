import type { LoginViewModel } from '../account/sign-in-page.ts';
import { began, element, offer, pressOnReturn, query, say, showIcon } from './page.ts';

/** Built by the app for this very page. */
const model: LoginViewModel = JSON.parse(query.get('state') ?? '');
const unopened = model.stage === 'unopened';
const waiting = unopened || model.stage === 'waiting';

document.documentElement.lang = model.locale;
document.title = model.heading;
showIcon();
say('heading', model.heading);
say('summary', model.summary);
element('start', HTMLElement).hidden = waiting;
element('waiting', HTMLElement).hidden = !waiting;

// The app answers a start and a cancellation by drawing this page anew.
const login = window.ravkLogin;
say('notice', login ? model.notice : model.bridgeMissingNotice);
offer(
  'start',
  { label: model.primaryLabel, busyLabel: model.primaryBusyLabel },
  login && (() => began(login.start())),
);
offer(
  'cancel',
  { label: model.cancelLabel, busyLabel: model.cancelLabel },
  login && (() => began(login.cancel())),
);
offer(
  'copy-link',
  { label: model.copyLinkLabel, busyLabel: model.copyLinkLabel },
  login &&
    (async () => {
      const copied = await began(login.copyLink());
      say('outcome', copied ? model.copiedNotice : model.copyFailedNotice);
      return false;
    }),
);
if (unopened) element('copy-link', HTMLElement).className = 'primary';
if (unopened || !waiting) pressOnReturn(unopened ? 'copy-link' : 'start');
