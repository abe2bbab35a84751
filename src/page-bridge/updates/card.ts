import type { Language } from '../../common/language.ts';
import type { UpdateStatus } from '../../updates/page-api.ts';
import {
  createClosedShadowTree,
  createElement,
  createIcon,
  setText,
  setVisible,
  toggleAttribute,
} from '../closed-shadow-tree.ts';
import css from './card.css' with { type: 'text' };
import { type CardKey, updateCardText, updateCardView } from './card-view.ts';
import { createInstallation } from './installation.ts';

/** Card in the corner of the page: an update is ready, is being installed, or has failed. */
export interface UpdateCard {
  /** Element to add to the page. */
  readonly host: HTMLElement;
  setStatus(status: UpdateStatus): void;
  /** Hides the card while the page shows the updates itself. */
  setDisplayClaims(count: number): void;
  /** Draws the card again, in the current language. */
  render(): void;
}

export function createUpdateCard(options: {
  readonly productName: string;
  readonly locale: () => Language;
  readonly actions: {
    install(): Promise<unknown>;
    retry(): void;
    dismiss(version: string): Promise<unknown>;
  };
}): UpdateCard {
  const { productName, locale, actions } = options;
  let status: UpdateStatus | undefined;
  const installation = createInstallation(actions.install, render);
  let displayClaims = 0;

  const title = createElement('p', { className: 'title' });
  const close = createElement('button', { className: 'close', type: 'button', textContent: '×' });
  const description = createElement('p', { className: 'description' });
  const action = createElement('button', { className: 'action', type: 'button' });
  const card = createElement(
    'aside',
    { className: 'overlay card', ariaLive: 'polite' },
    createIcon(),
    title,
    close,
    description,
    action,
  );
  const { host } = createClosedShadowTree('ravk-desktop-update-root', css, card);

  function render(): void {
    if (!status) return;
    toggleAttribute(host, 'data-update-phase', status.phase);
    toggleAttribute(host, 'data-update-manual', String(status.manual));
    const view = displayClaims === 0 ? updateCardView(status, installation.running) : undefined;
    if (view) {
      const language = locale();
      const text = (key: CardKey) => updateCardText(key, language);
      const heading = updateCardText(view.title, language);
      const update = language === 'zh' ? '更新' : 'update';
      toggleAttribute(card, 'lang', language);
      toggleAttribute(card, 'data-kind', view.kind);
      toggleAttribute(card, 'role', view.kind === 'failed' ? 'alert' : undefined);
      toggleAttribute(card, 'aria-label', `${productName} ${update}`);
      setText(title, heading);
      toggleAttribute(title, 'title', heading);
      toggleAttribute(close, 'aria-label', text('close'));
      toggleAttribute(close, 'title', text('close'));
      setVisible(
        close,
        view.closable && status.phase === 'downloaded' && status.availableVersion !== '',
      );
      setText(description, view.description && updateCardText(view.description, language));
      setText(action, view.action && text(view.action.label));
      toggleAttribute(action, 'data-update-action', view.action?.id);
    }
    setVisible(host, view !== undefined);
  }

  async function dismiss(): Promise<void> {
    if (status?.phase !== 'downloaded') return;
    const version = status.availableVersion;
    status = { ...status, dismissed: true };
    render();
    try {
      await actions.dismiss(version);
    } catch (error) {
      console.warn('[updater] unable to close the update card', error);
    }
  }

  close.addEventListener('click', dismiss);
  action.addEventListener('click', () => {
    if (status?.phase === 'error') actions.retry();
    else void installation.start();
  });

  return Object.freeze<UpdateCard>({
    host,
    setStatus(changed) {
      status = changed;
      installation.setStatus(changed);
      render();
    },
    setDisplayClaims(count) {
      displayClaims = count;
      render();
    },
    render,
  });
}
