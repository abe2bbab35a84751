import { createSignInWall } from '../account/index.ts';
import type { Platform } from '../platform/index.ts';
import type { Ground } from './ground.ts';
import { createQuitSteps } from './process/quit.ts';
import { createStage } from './window/stage.ts';

/** The ground without a desktop under it: `platform` holds what the test has of one. */
export function groundWith(
  platform: { readonly [Key in keyof Platform]?: unknown },
  folder = '',
): Ground {
  const application = { packaged: false, path: () => folder, version: '1.4.0', directory: folder };
  return {
    platform: { application, theme: { dark: false }, ...platform },
    environment: { name: 'development', identity: { productName: 'Orvane AI' } },
    userData: folder,
    locale: () => 'en',
    log() {},
    wall: createSignInWall({ log() {} }),
    stage: createStage(),
    quitSteps: createQuitSteps(),
    quitting: () => false,
  } as unknown as Ground;
}
