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

/** After a button appears or moves, it ignores clicks for this time: they were meant for what was there. */
const SETTLE_MS = 400;
/** A user who clicks faster than this means something that the page shows them, such as a game. */
const NEXT_ATTEMPT_MS = 700;
/**
 * If the page is busy for longer, its animations can cover the question meanwhile. Many honest pages
 * are busy for some 100 ms again and again.
 */
const BUSY_MS = 150;
/** The message of an invalid field fades in, and is still invisible after this time. */
const FIELD_MESSAGE_MS = 100;
const GAP = 12;
/** The leaf of the app's icon. */
const LEAF = 'M5 15C5.8 9.2 9.6 5.4 17 3 14.4 10.4 10.6 14.2 5 15Z';

export function createAgentOverlay(tell: (message: ContentScriptMessage) => void): AgentOverlay {
  let view: OverlayState | undefined;
  /** When the question and the bar became visible. Has no entry while the page covers them. */
  const visibleSince = new Map<Element, number>();
  /** When the question last appeared, moved, changed its size, or was clicked too early. */
  let cardSince = 0;
  /** When the page last could have covered the question without any report of it. */
  let unsafeAt = 0;
  let shownHint: 'covered' | 'unsafe' | undefined;
  let cardBox = '';
  let nextFrame = 0;
  let lastFrame = 0;
  let messagesClosedAt = 0;
  /** When the user last pressed a button of the overlay. The click may be handled much later. */
  let pressedAt = 0;
  let stateSince = 0;
  /** The element that the question is about, and the scroll position at which the app measured it. */
  let measured: Measured = { rect: undefined, x: 0, y: 0, pageWidth: 0 };
  /** Covers the page for a moment after a click on the overlay. */
  let shield: HTMLElement | undefined;
  let pressed = Promise.resolve();

  const frame = createElement('div', { className: 'frame' });
  const ring = createElement('div', { className: 'ring' });
  const line = createElement('p', { className: 'line' });
  const details = createElement('p', { className: 'details' });
  const controls = (['resume', 'pause', 'stop'] as const).map((action) =>
    button(action, () => {
      const isMeant = action !== 'resume' || isContinueMeant();
      if (isMeant) tell({ kind: 'control', action });
      return isMeant;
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
  const messageField = createElement('input', { className: 'message', inert: true });

  const all = createElement(
    'div',
    { className: 'overlay work' },
    frame,
    ring,
    bar,
    card,
    messageField,
  );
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
  const observer = new IntersectionObserver((entries) => {
    for (const entry of entries) {
      const { target } = entry;
      if (Object(entry).isVisible !== true) {
        visibleSince.delete(target);
      } else if (!visibleSince.has(target)) {
        visibleSince.set(target, performance.now());
        if (target === card && shownHint === 'covered') showHint();
      }
    }
  }, watch);
  /** Call whenever the overlay was put into the page: an observer forgets elements that were outside. */
  function watchVisibility(): void {
    for (const each of [bar, card]) {
      observer.unobserve(each);
      observer.observe(each);
    }
  }
  /** "Continue" appears where "Pause" was, and the page can uncover it below the mouse. */
  function isContinueMeant(): boolean {
    const since = visibleSince.get(bar);
    if (since === undefined) bringToFront();
    return since !== undefined && hasSettled(Math.max(since, stateSince));
  }
  const hasSettled = (since: number): boolean => pressedAt - since >= SETTLE_MS;
  /** A page can move the card below the mouse by scrolling, and in other ways that send no event. */
  function noteCardBox(): void {
    place();
    const now = performance.now();
    const { x, y, width, height } = card.getBoundingClientRect();
    const box = [x, y, width, height].map(Math.round).join();
    if (box !== cardBox) cardSince = now;
    // During a view transition, Chrome shows pictures of the page, which it can style as it likes.
    const isPicture = document.documentElement.matches(':active-view-transition');
    if (isPicture || now - lastFrame > BUSY_MS) unsafeAt = now;
    cardBox = box;
    lastFrame = now;
  }
  function followCard(): void {
    cancelAnimationFrame(nextFrame);
    if (card.hidden || host.hidden || !host.isConnected) return;
    noteCardBox();
    // Otherwise, the observer looks only ten times a second, and misses a cover that flickers.
    watchVisibility();
    closeFieldMessages();
    nextFrame = requestAnimationFrame(followCard);
  }
  /**
   * Closes the message that Chrome shows for an invalid field. The page chooses its words, and it
   * would cover the question without any report. A page has only one such message, so an empty one
   * replaces it.
   */
  function closeFieldMessages(): void {
    if (lastFrame - messagesClosedAt < FIELD_MESSAGE_MS) return;
    messagesClosedAt = lastFrame;
    messageField.setCustomValidity('.');
    messageField.reportValidity();
    messageField.setCustomValidity('');
  }
  function place(): void {
    // The page's zoom applies to the overlay, too. Chrome reports it since version 128.
    all.style.zoom = String(1 / host.currentCSSZoom);
    placeAll(measured, ring, card);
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
      if (!isTrusted || !view || view.yielded || shield) return;
      // After any other click, the button is still there.
      if (act()) pressed = catchSecondClick();
    };
    made.addEventListener('click', press);
    // After a tap, there is no click if the page has canceled the touch.
    made.addEventListener('pointerup', (event) => {
      const isTap = event.pointerType === 'touch' && event.isTrusted;
      if (isTap && root.elementFromPoint(event.clientX, event.clientY) === made) press(event);
    });
    return made;
  }

  /** After the first click of a double click, the button may be gone, and the page would get the second one. */
  function catchSecondClick(): Promise<void> {
    // The page may hold on to an old one.
    const made = createElement('div', { popover: 'manual' });
    made.style.cssText = 'all: initial; position: fixed; inset: 0; width: auto; height: auto';
    made.addEventListener('mousedown', keepFocus);
    host.after(made);
    made.showPopover();
    shield = made;
    return new Promise((over) => {
      setTimeout(() => {
        made.remove();
        shield = undefined;
        over();
      }, SETTLE_MS);
    });
  }

  function showQuestion(confirm: ChromeShownConfirmation | undefined): void {
    setVisible(card, confirm !== undefined);
    const isNew = confirm?.id !== card.dataset.id;
    if (isNew || confirm?.chosenInChrome) showHint();
    if (!confirm || !isNew) return;
    card.dataset.id = confirm.id;
    cardSince = performance.now();
    visibleSince.delete(card);
    setText(title, confirm.text.title);
    // The user must see what they allow. The titles of all other actions contain it.
    setText(input, confirm.action === 'type' ? confirm.input : undefined);
    setText(impact, confirm.impact);
    setText(reasons, [confirm.host, ...confirm.text.reasons].filter(Boolean).join(' · '));
    question.scrollTop = 0;
    answers.replaceChildren(
      ...confirm.answers.map((answer) =>
        button(answer, () => {
          noteCardBox();
          const since = visibleSince.get(card);
          const isSettled = since !== undefined && hasSettled(Math.max(since, cardSince));
          const isSafe = hasSettled(unsafeAt);
          if (since === undefined) showHint('covered');
          else if (!isSettled) cardSince = performance.now() + NEXT_ATTEMPT_MS - SETTLE_MS;
          else if (!isSafe) showHint('unsafe');
          else tell({ kind: 'answer', id: confirm.id, answer });
          return isSettled && isSafe;
        }),
      ),
    );
  }

  /** Tells the user why they have to answer in the app, or removes the hint. */
  function showHint(reason?: typeof shownHint): void {
    shownHint = reason;
    const isChosen = view?.session?.confirm?.chosenInChrome !== undefined;
    const shown = reason ?? (isChosen ? 'unconfirmed' : undefined);
    setText(hint, shown && PAGE_TEXTS[shown][view?.locale ?? 'zh']);
  }

  function raise(): void {
    // The page's scripts can change the host.
    host.popover = 'manual';
    host.inert = false;
    setVisible(host, view?.yielded === false && Boolean(view.session ?? view.refusal));
    if (host.hidden || shield) return;
    const { x, y, width, height } = bar.getBoundingClientRect();
    const across = x + width / 2;
    const down = y + height / 2;
    // While the page shows a modal dialog, only elements inside that take clicks.
    const parent = dialogAt(document, across, down) ?? document.documentElement;
    if (host.parentNode !== parent) parent.append(host);
    const inFront = (host.getRootNode() as Document | ShadowRoot).elementFromPoint(across, down);
    // For Chrome, any popover that the page has opened since covers the question.
    const isCovered = !card.hidden && !visibleSince.has(card);
    if (!host.matches(':popover-open') || inFront !== host || isCovered) bringToFront();
    // The page can have ended this by hiding the host for a moment.
    else followCard();
  }

  function bringToFront(): void {
    if (host.matches(':popover-open')) host.hidePopover();
    host.showPopover();
    watchVisibility();
    followCard();
  }

  return Object.freeze<AgentOverlay>({
    owns: (target) => target === host || (shield !== undefined && target === shield),
    async show(latest) {
      const { theme, locale, session, refusal } = latest;
      view = latest;
      const rect = session?.confirm?.rect ?? session?.current?.rect;
      if (JSON.stringify(rect) !== JSON.stringify(measured.rect)) {
        measured = { rect, x: scrollX, y: scrollY, pageWidth: innerWidth };
      }
      host.lang = locale;
      toggleAttribute(host, 'data-theme', theme);
      const state = session?.state ?? 'refused';
      if (all.dataset.state !== state) stateSince = performance.now();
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
      if (latest.arrival && latest.arrival !== 'returned')
        stateSince = cardSince = performance.now();
      for (const each of root.querySelectorAll<HTMLElement>('[data-text]')) {
        const text = Object(PAGE_TEXTS)[each.dataset.text ?? ''][locale];
        if (each === reveal) each.title = text;
        else each.textContent = text;
      }
      raise();
      // The card has no size before it is shown.
      place();
      watchVisibility();
      followCard();
      await pressed;
    },
    raise,
    remove() {
      observer.disconnect();
      removeEventListener('scroll', place, { capture: true });
      removeEventListener('resize', place);
      host.remove();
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

/** Puts the ring and the card at the element that they are about, also after the user has scrolled. */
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
  const { left, top } = cardPlace(box, card);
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
