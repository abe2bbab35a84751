import type { Handler } from './api.ts';
import type { Scenarios } from './scenarios.ts';

/** Creates the stand-in for the harness's vision model, which sees only the size of a picture. */
export function createVisionHandler(scenarios: Scenarios): Handler {
  return ({ op, capture }) => {
    if (scenarios.has('look-silent')) return new Promise(() => {});
    if (scenarios.has('look-refused')) {
      return { ok: false, code: 'no-credits', message: '这个月的额度用完了。No credits are left.' };
    }
    if (op === 'choose') return { ok: true };
    const { url, title, width, height } = Object(capture);
    const description = `A picture of ${width}×${height} pixels.`;
    const look = { url, title, model: 'stand-in', description, credits: 1, width, height };
    return { ok: true, look };
  };
}
