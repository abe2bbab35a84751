export function scrollWindowTo(x: number, y: number): boolean {
  scrollTo({ left: x, top: y, behavior: 'instant' });
  return true;
}
