import { describeError } from '../../common/errors.ts';
import type { Language } from '../../common/language.ts';
import { isExternalWebUrl } from '../../common/page-address.ts';
import type {
  ContextMenuRequest,
  DesktopWindow,
  EditAction,
  MenuItem,
} from '../../platform/index.ts';
import type { CoreServices } from '../core-services.ts';
import { contextMenuTexts } from './texts.ts';

export type ContextMenuTarget = Omit<ContextMenuRequest, 'copyImage' | 'popUp'>;

export interface ContextMenuActions {
  readonly openLink: (address: string) => void;
  readonly copyLink: (address: string) => void;
  readonly copyImage: () => void;
}

export function installContextMenu(core: CoreServices, window: DesktopWindow): void {
  const { platform, log } = core;
  const logFailure = (action: string) => (error: unknown) =>
    log(`[desktop] context menu: ${action} failed: ${describeError(error)}`);
  window.onContextMenu((request) => {
    const template = buildContextMenuTemplate(request, core.locale(), {
      openLink: (address) => void platform.openExternal(address).catch(logFailure('open link')),
      copyLink: (address) =>
        void platform.clipboard.writeText(address).catch(logFailure('copy link')),
      copyImage: () => void request.copyImage().catch(logFailure('copy image')),
    });
    request.popUp(template);
  });
}

/** Returns the context menu for the element that the user clicked. */
export function buildContextMenuTemplate(
  target: ContextMenuTarget,
  locale: Language,
  actions: ContextMenuActions,
): readonly MenuItem[] {
  const { link, hasSelection, can } = target;
  const command = (name: keyof ContextMenuActions, run: () => void): MenuItem => ({
    label: contextMenuTexts[name][locale],
    run,
  });
  const edit = (standard: EditAction, enabled = true): MenuItem => ({
    standard,
    label: contextMenuTexts[standard][locale],
    enabled,
  });

  const template: MenuItem[] = [];
  if (link !== undefined) {
    const copy = command('copyLink', () => actions.copyLink(link));
    const open = command('openLink', () => actions.openLink(link));
    appendSection(template, isExternalWebUrl(link) ? [open, copy] : [copy]);
  }
  if (target.hasImage) appendSection(template, [command('copyImage', actions.copyImage)]);
  appendSection(
    template,
    target.editable
      ? [
          edit('undo', can.undo),
          edit('redo', can.redo),
          'separator',
          edit('cut', can.cut),
          edit('copy', can.copy || hasSelection),
          edit('paste', can.paste),
          'separator',
          edit('selectAll', can.selectAll),
        ]
      : [...(hasSelection ? [edit('copy')] : []), edit('selectAll')],
  );
  return template;
}

function appendSection(template: MenuItem[], section: readonly MenuItem[]): void {
  if (template.length > 0) template.push('separator');
  template.push(...section);
}
