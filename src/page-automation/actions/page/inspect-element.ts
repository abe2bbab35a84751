import type { secretFields as SecretFields } from '../../secrets/page/secret-fields.ts';

/** Provided by `pageFunction`. */
declare const secretFields: typeof SecretFields;

/**
 * Describes an element: its texts, whether it is for secrets, and whether an action on it would
 * submit a form. `name` is the accessible name.
 */
export function inspectElement(
  this: Element,
  name: string,
  mode: string | undefined,
  controls: string,
) {
  /** Gives access to properties without `instanceof`, which fails for elements of other frames. */
  const propertiesOf = (element: Element): Partial<HTMLInputElement> => element;
  const typeOf = (element: Element) => String(propertiesOf(element).type ?? '').toLowerCase();
  const isInputOf = (types: string) => element.matches('input') && types.split(' ').includes(type);

  const { isTextField, isSecret, hideSecrets } = secretFields();
  const element = this;
  const type = typeOf(element);
  const isButton = isInputOf('button submit reset image');

  const root = element.getRootNode() as Document | ShadowRoot;

  const isSubmitter = (candidate: Element) =>
    candidate.matches('button, input') && ['submit', 'image'].includes(typeOf(candidate));

  function labelOf(control: Element | null | undefined): string {
    if (!control) return '';
    const { ariaLabel, textContent } = control;
    const { value, title } = propertiesOf(control);
    const text = control.matches('input') ? value : textContent;
    return (ariaLabel || text?.trim() || title || '').slice(0, 2000);
  }

  const BUTTONS = 'button, input:is([type=submit i], [type=image i], [type=button i])';
  // A click on a label also clicks its button.
  const { control: labelledControl }: Partial<HTMLLabelElement> = element.closest('label') ?? {};
  const labelledButton = labelledControl?.matches(BUTTONS) ? labelledControl : undefined;
  const button = element.closest(BUTTONS) ?? labelledButton;

  function submission(): { readonly submits: boolean; readonly submitter: string } {
    const nothing = { submits: false, submitter: '' };
    if (mode === undefined) return nothing;
    // It is unknown what the input would reach in the frame, so it could submit a form.
    if (element.matches('iframe, frame')) return { ...nothing, submits: true };
    if (button && isSubmitter(button) && propertiesOf(button).form) {
      return { submits: true, submitter: labelOf(button) };
    }
    if (mode === 'click' || mode === 'space') return nothing;
    const form = propertiesOf(element).form ?? element.closest('form');
    // Enter also submits a form from checkboxes, sliders and lists with several rows.
    const submitsOnEnter =
      mode === 'ctrl-enter' ||
      element.matches('select[multiple]') ||
      (element.matches('input') && !isButton && !isInputOf('file color'));
    if (!form || !submitsOnEnter) return nothing;
    // A button outside the form can belong to it through its `form` attribute.
    const first = [...root.querySelectorAll('button, input')].find(
      (candidate) => isSubmitter(candidate) && propertiesOf(candidate).form === form,
    );
    return { submits: true, submitter: labelOf(first) };
  }

  // Excludes the options of a list and text that the user has typed.
  const hasReadableText =
    !element.matches('body, input, select, textarea') &&
    !(element as HTMLElement).isContentEditable;
  const { src }: Partial<HTMLIFrameElement> = element.matches('iframe, frame') ? element : {};
  const ownText = hasReadableText ? element.textContent : '';
  const text = isButton ? propertiesOf(element).value : src ? URL.parse(src)?.host : ownText;
  const control = labelledButton ?? element.parentElement?.closest(controls);
  return {
    password: isSecret(element),
    field: isTextField(element),
    nameForAgent: hideSecrets(name || (text ?? ''), element).slice(0, 2000),
    text: (text ?? '').slice(0, 2000),
    control: labelOf(control),
    ...submission(),
  };
}
