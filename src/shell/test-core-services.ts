import { createSignInWall } from '../account/index.ts';
import type { Platform } from '../platform/index.ts';
import type { CoreServices } from './core-services.ts';
import { createQuitSteps } from './process/quit.ts';
import { createWindowContent } from './window/window-content.ts';

/** Creates core services for tests without a desktop. `platform` holds the members that the test needs. */
export function createTestCoreServices(
  platform: { readonly [Key in keyof Platform]?: unknown },
  folder = '',
): CoreServices {
  const application = { packaged: false, path: () => folder, version: '1.4.0', directory: folder };
  return {
    platform: { application, theme: { dark: false }, ...platform },
    environment: { name: 'development', identity: { productName: 'Orvane AI' } },
    userData: folder,
    locale: () => 'en',
    log() {},
    wall: createSignInWall({ log() {} }),
    windowContent: createWindowContent(),
    quitSteps: createQuitSteps(),
    quitting: () => false,
  } as unknown as CoreServices;
}
