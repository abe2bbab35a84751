import type { ChromeRect, ChromeShownConfirmation } from '../chrome/display.ts';
import {
  createClosedShadowTree,
  createElement,
  createIcon,
  setText,
  setVisible,
  toggleAttribute,
} from '../page-bridge/closed-shadow-tree.ts';
import type { ContentScriptMessage, OverlayState } from './content-script-messages.ts';
import overlayCss from './overlay.css' with { type: 'text' };
import { describeRefusal, describeSession, PAGE_TEXTS } from './overlay-texts.ts';

/** Shows over a page that the agent works in it: a frame, a bar, and sometimes a question. */
export interface AgentOverlay {
  /** Returns true if a click there is for the overlay, and not for the page. */
  owns(target: EventTarget | null): boolean;
  /** Settles when the agent's mouse would hit nothing of the overlay that `latest` does not show. */
  show(latest: OverlayState): Promise<void>;
  /** Puts the overlay in front of everything that the page has opened meanwhile. */
  raise(): void;
  remove(): void;
}

/**
 * After a button appears or moves, it ignores clicks for this time: they were meant for what was there.
 * After a click, nothing moves for this time, so that the page does not get the second half of a
 * double click.
 */
const SETTLE_MS = 400;
const GAP = 12;
/** The leaf of the app's icon. */
const LEAF = 'M5 15C5.8 9.2 9.6 5.4 17 3 14.4 10.4 10.6 14.2 5 15Z';

export function createAgentOverlay(tell: (message: ContentScriptMessage) => void): AgentOverlay {
  let view: OverlayState | undefined;
  /** When the buttons last appeared, moved, became visible, or were clicked too early. */
  let changedAt = 0;
  let cardBox = '';
  /** When the page began to cover the question. Undefined while the question is visible. */
  let coveredAt: number | undefined = 0;
  /** When the user last pressed a button of the overlay. The click may be handled much later. */
  let pressedAt = 0;
  /** The element that the question is about, and the scroll position at which the app measured it. */
  let measured: Measured = { rect: undefined, x: 0, y: 0, pageWidth: 0 };
  /** Settles when the overlay may change again after a click. */
  let pressed = Promise.resolve();

  const frame = createElement('div', { className: 'frame' });
  const ring = createElement('div', { className: 'ring' });
  const line = createElement('p', { className: 'line' });
  const details = createElement('p', { className: 'details' });
  const controls = (['resume', 'pause', 'stop'] as const).map((action) =>
    button(action, () => {
      // "Continue" appears where "Pause" was.
      const counts = action !== 'resume' || isMeant();
      if (counts) tell({ kind: 'control', action });
      return counts;
    }),
  );
  const [resume, pause, stop] = controls;
  resume?.classList.add('resume');
  const reveal = button('reveal', () => {
    tell({ kind: 'reveal' });
    return true;
  });
  reveal.className = 'reveal';
  const leaf = createIcon();
  leaf.querySelector('path')?.setAttribute('d', LEAF);
  reveal.append(leaf);
  const bar = createElement(
    'div',
    { className: 'bar' },
    reveal,
    createElement('div', { className: 'words' }, line, details),
    ...controls,
  );

  const title = createElement('p', { className: 'title' });
  const reasons = createElement('p', { className: 'reasons' });
  const input = createElement('p', { className: 'input' });
  const impact = createElement('p', { className: 'impact' });
  const question = createElement('div', { className: 'question' }, title, input, impact, reasons);
  const answers = createElement('div', { className: 'answers' });
  const hint = createElement('p', { className: 'hint' });
  const card = createElement('div', { className: 'card' }, question, answers, hint);

  const all = createElement('div', { className: 'overlay work' }, frame, ring, bar, card);
  // Without its style sheet, which the page can take away, the overlay stays hidden.
  all.style.display = 'none';
  // Otherwise, the user would see a title that the page gives the host.
  all.title = '';
  const { host, root } = createClosedShadowTree('orvane-ai-work', overlayCss, all);
  host.popover = 'manual';
  // Screen readers find the same in the app. Here, the agent would also read it as a part of the page.
  host.ariaHidden = 'true';
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const) {
    root.addEventListener(type, (event) => {
      if (type === 'pointerdown' || type === 'mousedown') pressedAt = event.timeStamp;
      if (type === 'mousedown') keepFocus(event);
      event.stopPropagation();
    });
  }

  const watch = { trackVisibility: true, delay: 100, threshold: 0.9 } as IntersectionObserverInit;
  const observer = new IntersectionObserver(noteVisibility, watch);
  function noteVisibility(entries: readonly IntersectionObserverEntry[]): void {
    for (const entry of entries) {
      const { isVisible, time } = Object(entry);
      if (isVisible) {
        if (isCoveredAt(time)) {
          changedAt = time;
          showHint();
        }
        coveredAt = undefined;
      } else if (coveredAt === undefined) {
        coveredAt = time;
        raise();
      }
    }
  }
  /**
   * For Chrome, any popover that opens later covers the question, even a tooltip in a corner. That does
   * not count, because the overlay comes to the front at once.
   */
  const isCoveredAt = (time: number): boolean =>
    coveredAt !== undefined && time - coveredAt >= SETTLE_MS;
  /** Returns false if the click was meant for what was in the place of the button before. */
  function isMeant(): boolean {
    place();
    if (pressedAt - changedAt >= SETTLE_MS) return true;
    // A user who clicks again and again means something that the page shows, such as a game.
    changedAt = performance.now();
    return false;
  }
  const readCardBox = () => JSON.stringify(card.getBoundingClientRect());
  function place(): void {
    // The page can have moved the question below the mouse, for example by its own zoom.
    const found = readCardBox();
    // The page's zoom applies to the overlay, too. Chrome reports it since version 128.
    all.style.zoom = String(1 / host.currentCSSZoom);
    placeAll(measured, ring, card);
    const placed = readCardBox();
    if (found !== cardBox || placed !== cardBox) changedAt = performance.now();
    cardBox = placed;
  }
  addEventListener('scroll', place, { capture: true, passive: true });
  addEventListener('resize', place);

  /**
   * Creates a button that only the user can press: the overlay is hidden from the agent's mouse.
   * `act` returns false if the click does not count.
   */
  function button(text: keyof typeof PAGE_TEXTS, act: () => boolean): HTMLButtonElement {
    const made = createElement('button', { type: 'button', tabIndex: -1 });
    made.dataset.text = text;
    const press = ({ isTrusted }: Event) => {
      const isSecond = all.classList.contains('pressed');
      if (!isTrusted || !view || view.yielded || isSecond || !act()) return;
      all.classList.add('pressed');
      pressed = new Promise((over) => setTimeout(over, SETTLE_MS)).then(() => {
        all.classList.remove('pressed');
      });
    };
    made.addEventListener('click', press);
    // After a tap, there is no click if the page has canceled the touch.
    made.addEventListener('pointerup', (event) => {
      const isTap = event.pointerType === 'touch' && event.isTrusted;
      if (isTap && root.elementFromPoint(event.clientX, event.clientY) === made) press(event);
    });
    return made;
  }

  function showQuestion(confirm: ChromeShownConfirmation | undefined): void {
    setVisible(card, confirm !== undefined);
    const isNew = confirm?.id !== card.dataset.id;
    if (isNew || confirm?.chosenInChrome) showHint();
    if (!confirm || !isNew) return;
    card.dataset.id = confirm.id;
    changedAt = performance.now();
    // In full screen, only the page's full-screen element takes clicks.
    document.exitFullscreen().catch(() => {});
    setText(title, confirm.text.title);
    // The user must see what they allow. The titles of all other actions contain it.
    setText(input, confirm.action === 'type' ? confirm.input : undefined);
    setText(impact, confirm.impact);
    setText(reasons, [confirm.host, ...confirm.text.reasons].filter(Boolean).join(' · '));
    question.scrollTop = 0;
    answers.replaceChildren(
      ...confirm.answers.map((answer) =>
        button(answer, () => {
          // On a busy computer, clicks arrive before the reports of the observer.
          noteVisibility(observer.takeRecords());
          const isCovered = isCoveredAt(pressedAt);
          const counts = !isCovered && isMeant();
          if (isCovered) showHint('covered');
          if (counts) tell({ kind: 'answer', id: confirm.id, answer });
          return counts;
        }),
      ),
    );
  }

  /** Tells the user why they have to answer in the app, or removes the hint. */
  function showHint(reason?: 'covered'): void {
    const isChosen = view?.session?.confirm?.chosenInChrome !== undefined;
    const shown = reason ?? (isChosen ? 'unconfirmed' : undefined);
    setText(hint, shown && PAGE_TEXTS[shown][view?.locale ?? 'zh']);
    place();
  }

  function raise(): void {
    // The page's scripts can change the host.
    host.popover = 'manual';
    host.inert = false;
    setVisible(host, view?.yielded === false && Boolean(view.session ?? view.refusal));
    if (host.hidden) return;
    const { x, y, width, height } = bar.getBoundingClientRect();
    const across = x + width / 2;
    const down = y + height / 2;
    // While the page shows a modal dialog, only elements inside that take clicks.
    const parent = dialogAt(document, across, down) ?? document.documentElement;
    if (host.parentNode !== parent) parent.append(host);
    const inFront = (host.getRootNode() as Document | ShadowRoot).elementFromPoint(across, down);
    const isInFront = inFront === host && (card.hidden || coveredAt === undefined);
    const isOpen = host.matches(':popover-open');
    if (!isOpen || !isInFront) {
      if (isOpen) host.hidePopover();
      host.showPopover();
      // An observer forgets elements that were outside the page.
      observer.unobserve(card);
      observer.observe(card);
    }
    // The card has no size before it is shown.
    place();
  }

  return Object.freeze<AgentOverlay>({
    owns: (target) => target === host,
    async show(latest) {
      await pressed;
      const { theme, locale, session, refusal } = latest;
      view = latest;
      const rect = session?.confirm?.rect ?? session?.current?.rect;
      if (JSON.stringify(rect) !== JSON.stringify(measured.rect)) {
        measured = { rect, x: scrollX, y: scrollY, pageWidth: innerWidth };
      }
      host.lang = locale;
      toggleAttribute(host, 'data-theme', theme);
      const state = session?.state ?? 'refused';
      if (all.dataset.state !== state) changedAt = performance.now();
      all.dataset.state = state;
      const told = session ? describeSession(session, locale) : undefined;
      setText(line, told ?? (refusal && describeRefusal(refusal, locale)));
      setText(details, session?.pause?.details);
      const paused = state === 'paused';
      if (resume) setVisible(resume, paused);
      if (pause) setVisible(pause, state === 'running' || state === 'awaiting-confirm');
      if (stop) setVisible(stop, state !== 'idle' && state !== 'refused');
      showQuestion(state === 'awaiting-confirm' ? session?.confirm : undefined);
      // To a user who comes from another window or tab, everything is new.
      if (latest.arrival && latest.arrival !== 'returned') changedAt = performance.now();
      for (const each of root.querySelectorAll<HTMLElement>('[data-text]')) {
        const text = Object(PAGE_TEXTS)[each.dataset.text ?? ''][locale];
        if (each === reveal) each.title = text;
        else each.textContent = text;
      }
      raise();
    },
    raise,
    remove() {
      observer.disconnect();
      removeEventListener('scroll', place, { capture: true });
      removeEventListener('resize', place);
      void pressed.then(() => host.remove());
    },
  });
}

/** Leaves the focus in the page: the user may have allowed a text that goes there. */
const keepFocus = (press: Event) => press.preventDefault();

/** Returns the modal dialog at a point of the page, also inside web components. */
function dialogAt(tree: Document | ShadowRoot, x: number, y: number): Element | null {
  const hit = tree.elementFromPoint(x, y);
  // Inside a component, the hit may be the component itself.
  if (hit?.getRootNode() !== tree) return null;
  const inner = hit instanceof HTMLElement && chrome.dom.openOrClosedShadowRoot(hit);
  return (inner && dialogAt(inner, x, y)) || hit.closest('dialog:modal');
}

interface Measured {
  readonly rect: ChromeRect | undefined;
  readonly x: number;
  readonly y: number;
  readonly pageWidth: number;
}

/** Keeps the ring around the element that the app has measured, and the card where it appeared. */
function placeAll(measured: Measured, ring: HTMLElement, card: HTMLElement): void {
  const { x, y, pageWidth } = measured;
  // After a change of the page's width, the element may be anywhere.
  const rect = pageWidth === innerWidth ? measured.rect : undefined;
  const box = rect && { ...rect, x: rect.x + x - scrollX, y: rect.y + y - scrollY };
  setVisible(ring, box !== undefined && box.width > 0);
  if (box) {
    ring.style.translate = `${box.x}px ${box.y}px`;
    ring.style.width = `${box.width}px`;
    ring.style.height = `${box.height}px`;
  }
  // The user may be about to click the card, so it does not scroll with the page.
  const { left, top } = cardPlace(rect, card);
  card.style.left = `${left}px`;
  card.style.top = `${top}px`;
}

/** Returns a place for the card below the element or above it, or above the bar if there is no element. */
function cardPlace(box: ChromeRect | undefined, card: HTMLElement) {
  const { offsetWidth: width, offsetHeight: height } = card;
  const { clientWidth } = document.documentElement;
  const widest = clientWidth - width - GAP;
  const lowest = innerHeight - height - 80;
  if (!box) return { left: (clientWidth - width) / 2, top: Math.max(GAP, lowest) };
  const below = box.y + box.height + GAP;
  const above = box.y - height - GAP;
  const top = below <= lowest || above < GAP ? below : above;
  return {
    left: Math.max(GAP, Math.min(box.x, widest)),
    top: Math.max(GAP, Math.min(top, lowest)),
  };
}
