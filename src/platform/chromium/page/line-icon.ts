const SVG = 'http://www.w3.org/2000/svg';

/** Creates an icon from the data of an SVG path. It has the color of the text. */
export function createLineIcon(lines: string): SVGElement {
  const icon = document.createElementNS(SVG, 'svg');
  const path = document.createElementNS(SVG, 'path');
  path.setAttribute('d', lines);
  icon.append(path);
  return icon;
}
