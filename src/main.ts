import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// What was made of the code at an earlier start halves the time until this one reaches its first line.
enableCompileCache(join(import.meta.dirname, '..', '.cache', 'compiled'));

try {
  // Everything else of the app, put together by scripts/build.ts.
  const app: typeof import('./shell/index.ts') = await import(
    new URL('../build/app.mjs', import.meta.url).href
  );
  app.runApp();
} catch (error) {
  const { showStartFailure } = await import('./platform/desktop/start-failure.ts');
  await showStartFailure(error);
  process.exit(1);
}
