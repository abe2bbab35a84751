import type { Bounds, GuestPosition } from '../../platform/platform.ts';
import { hasClosedShadowTree } from '../closed-shadow-tree.ts';

/**
 * Distances between the points that are tested for elements above the view. Every menu is larger
 * than that.
 */
const HORIZONTAL_STEP = 64;
const VERTICAL_STEP = 24;

/**
 * Returns the position of the website for an element. The website is above the whole page, so its
 * visible parts exclude whatever the page shows above the element. An element without a size keeps
 * its last position.
 */
export function measureGuestPosition(
  element: Element,
  before: GuestPosition | null,
): GuestPosition | null {
  const bounds = boxOf(element);
  if (bounds.width === 0 || bounds.height === 0) return before && { ...before, visibleParts: [] };
  const area = element.checkVisibility({ visibilityProperty: true, opacityProperty: true })
    ? shownPart(element, bounds)
    : undefined;
  if (!area) return { bounds, visibleParts: [] };
  let visibleParts: readonly Bounds[] = [area];
  const { covers, ignoresClicks } = findCovers(element, area);
  for (const hole of covers.flatMap(rowsOf))
    visibleParts = visibleParts.flatMap((part) => subtract(hole, part));
  return { bounds, visibleParts, ignoresClicks };
}

/** Area that another element covers. */
interface Cover extends Bounds {
  /** Radius of the corners. */
  readonly radius: number;
}

/**
 * Divides a box with round corners into rectangles: one large one, and one row for each pixel of
 * the corners.
 */
function rowsOf({ radius, ...box }: Cover): readonly Bounds[] {
  const round = Math.floor(Math.min(radius, box.width / 2, box.height / 2));
  const rows = Array.from({ length: round }, (_, row) => {
    const inset = round - Math.sqrt(round ** 2 - (round - row - 0.5) ** 2);
    const slice = { x: box.x + inset, width: box.width - 2 * inset, height: 1 };
    return [
      { ...slice, y: box.y + row },
      { ...slice, y: box.y + box.height - row - 1 },
    ];
  });
  return [{ ...box, y: box.y + round, height: box.height - 2 * round }, ...rows.flat()];
}

function boxOf(element: Element): Bounds {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

/** Returns the part of the element that the window and its parent elements show. */
function shownPart(element: Element, bounds: Bounds): Bounds | undefined {
  const viewport = { x: 0, y: 0, width: innerWidth, height: innerHeight };
  let shown = intersect(bounds, viewport);
  for (let box = element.parentElement; box && box !== document.body; box = box.parentElement) {
    if (shown && getComputedStyle(box).overflow !== 'visible') shown = intersect(shown, boxOf(box));
  }
  return shown;
}

/** Returns the areas of the elements above. `ignoresClicks`: no click would reach the element. */
function findCovers(element: Element, area: Bounds) {
  const covers: Cover[] = [];
  let ignoresClicks = true;
  for (const y of pointsOf(area.y, area.height, VERTICAL_STEP)) {
    for (const x of pointsOf(area.x, area.width, HORIZONTAL_STEP)) {
      if (covers.some((cover) => isInside(cover, x, y))) continue;
      const hit = document.elementFromPoint(x, y);
      if (element.contains(hit)) ignoresClicks = false;
      const cover = hit && coverAt(hit, element, area, x, y);
      if (cover) covers.push(cover);
    }
  }
  return { covers, ignoresClicks };
}

/** Returns evenly distributed points, including one next to each end. */
function pointsOf(start: number, length: number, distance: number): readonly number[] {
  const steps = Math.ceil(length / distance);
  return Array.from({ length: steps + 1 }, (_, step) => start + 1 + (step * (length - 2)) / steps);
}

/** Returns the largest visible box at this point that is above the element. */
function coverAt(
  hit: Element,
  element: Element,
  area: Bounds,
  x: number,
  y: number,
): Cover | undefined {
  if (hit.contains(element) || element.contains(hit)) return undefined;
  let cover: Cover | undefined;
  let hasBox = false;
  for (let part: Element | null = hit; part && !part.contains(element); part = part.parentElement) {
    const box = boxOf(part);
    if (!isInside(box, x, y) || hasClosedShadowTree(part)) continue;
    hasBox = true;
    const style = getComputedStyle(part);
    if (isPainted(part, style)) {
      cover = { ...box, radius: Number.parseFloat(style.borderTopLeftRadius) };
    }
  }
  return hasBox ? cover : measureCover(hit, area, x, y);
}

function isPainted(
  element: Element,
  { backgroundColor, backgroundImage }: CSSStyleDeclaration,
): boolean {
  const clear = /^rgba\(.*, 0\)$|\/ 0\)$/.test(backgroundColor);
  return !clear || backgroundImage !== 'none' || element.matches('img, video, canvas, svg, iframe');
}

/**
 * Measures a covered area by hit tests. Needed for the backdrop of a dialog, and for closed shadow
 * trees, which have no box that we can read.
 */
function measureCover(hit: Element, area: Bounds, x: number, y: number): Cover {
  const isHit = (x: number, y: number) => hit.contains(document.elementFromPoint(x, y));
  const across = (x: number, y: number) =>
    spanAround(x, area.x, area.x + area.width, (at) => isHit(at, y));
  const down = (x: number, y: number) =>
    spanAround(y, area.y, area.y + area.height, (at) => isHit(x, at));

  // The point can be in a round corner, so the middle is measured first.
  const row = down(x, y).middle;
  const { start: left, end: right, middle: column } = across(x, row);
  const { start: top, end: bottom } = down(column, row);
  // Calculates the radius of a round corner from the inset of its first row.
  const inset = across(column, top + 0.5).start - left;
  const radius = ((1 + Math.sqrt(1 + 4 * inset)) / 2) ** 2;
  return { x: left, y: top, width: right - left, height: bottom - top, radius };
}

/** Returns how far the condition holds on both sides of the point, to half a pixel. */
function spanAround(point: number, first: number, last: number, holds: (at: number) => boolean) {
  const endTowards = (edge: number) => {
    // Tests a point next to the edge, because the edge can be between two pixels.
    if (holds(edge - Math.sign(edge - point))) return edge;
    let inside = point;
    let outside = edge;
    while (Math.abs(outside - inside) > 0.5) {
      const middle = (inside + outside) / 2;
      if (holds(middle)) inside = middle;
      else outside = middle;
    }
    return outside;
  };
  const start = endTowards(first);
  const end = endTowards(last);
  return { start, end, middle: (start + end) / 2 };
}

/**
 * Returns true if the point is in the box or less than a pixel beside it, where clicks hit the box,
 * too.
 */
function isInside(box: Bounds, x: number, y: number): boolean {
  const right = box.x + box.width;
  const bottom = box.y + box.height;
  return x > box.x - 1 && x < right + 1 && y > box.y - 1 && y < bottom + 1;
}

function intersect(one: Bounds, other: Bounds): Bounds | undefined {
  const x = Math.max(one.x, other.x);
  const y = Math.max(one.y, other.y);
  const width = Math.min(one.x + one.width, other.x + other.width) - x;
  const height = Math.min(one.y + one.height, other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** Returns the parts above, below and beside the hole. */
function subtract(hole: Bounds, part: Bounds): readonly Bounds[] {
  const cut = intersect(hole, part);
  if (!cut) return [part];
  const { x, y, width, height } = part;
  const right = cut.x + cut.width;
  const bottom = cut.y + cut.height;
  const rest = [
    { x, y, width, height: cut.y - y },
    { x, y: bottom, width, height: y + height - bottom },
    { x, y: cut.y, width: cut.x - x, height: cut.height },
    { x: right, y: cut.y, width: x + width - right, height: cut.height },
  ];
  return rest.filter((piece) => piece.width > 0 && piece.height > 0);
}
