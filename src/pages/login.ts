import type { LoginViewModel } from '../account/sign-in-page.ts';
import {
  bindBusyButton,
  clickOnEnter,
  element,
  setElementText,
  showModel,
  wasStarted,
} from './page.ts';

const model = showModel<LoginViewModel>();
const unopened = model.stage === 'unopened';
const waiting = unopened || model.stage === 'waiting';

element('start', HTMLElement).hidden = waiting;
element('waiting', HTMLElement).hidden = !waiting;

// The app responds to a start or a cancellation by loading this page again.
const login = window.ravkLogin;
setElementText('notice', login ? model.notice : model.bridgeMissingNotice);
bindBusyButton(
  'start',
  { label: model.primaryLabel, busyLabel: model.primaryBusyLabel },
  login && (() => wasStarted(login.start())),
);
bindBusyButton(
  'cancel',
  { label: model.cancelLabel, busyLabel: model.cancelLabel },
  login && (() => wasStarted(login.cancel())),
);
bindBusyButton(
  'copy-link',
  { label: model.copyLinkLabel, busyLabel: model.copyLinkLabel },
  login &&
    (async () => {
      const copied = await wasStarted(login.copyLink());
      setElementText('outcome', copied ? model.copiedNotice : model.copyFailedNotice);
      return false;
    }),
);
if (unopened) element('copy-link', HTMLElement).className = 'primary';
if (unopened || !waiting) clickOnEnter(unopened ? 'copy-link' : 'start');
