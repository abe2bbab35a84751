interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * Where a click reaches the element: at the wanted point if it can, else elsewhere on it or on its label.
 * Nothing when something else would get the click.
 */
export function findClickPoint(this: Element, wanted: Point, controls: string): Point | null {
  const MOST_LINES = 20;
  const root = this.getRootNode() as Document | ShadowRoot;
  const { labels }: Partial<HTMLInputElement> = this;

  /** As the page shows it: what a component is given lies in the component's own elements. */
  const around = (element: Element) =>
    element.assignedSlot ??
    element.parentElement ??
    (element.getRootNode() as Partial<ShadowRoot>).host;

  const reaches = ({ x, y }: Point): boolean => {
    const hit = root.elementFromPoint(x, y);
    for (let part: Element | null | undefined = hit; part; part = around(part))
      if (part === this) return true;
    // What lies in the same button only adorns it.
    const control = hit?.closest(controls);
    if (!control) return false;
    const { control: labelled }: Partial<HTMLLabelElement> = control;
    return labelled === this || control === this.closest(controls);
  };

  const pointsOn = (element: Element): readonly Point[] =>
    [...element.getClientRects()]
      .slice(0, MOST_LINES)
      .flatMap(({ x, y, width, height }) =>
        [0.5, 0.1, 0.9].flatMap((across) =>
          [0.5, 0.1, 0.9].map((down) => ({ x: x + width * across, y: y + height * down })),
        ),
      );
  const find = () => [this, ...(labels ?? [])].flatMap(pointsOn).find(reaches);

  if (reaches(wanted)) return wanted;
  const point = find();
  if (point) return point;
  // It may be under a header that stays where it is.
  this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  return find() ?? null;
}
