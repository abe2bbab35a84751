import { createRequire, enableCompileCache } from 'node:module';

try {
  const { detachFromConsole } = await import('./platform/desktop/relaunch.ts');
  detachFromConsole();
  const { compiledCodeFolder } = await import('./platform/desktop/compiled-code.ts');
  // What was made of the code at an earlier start halves the time until this one reaches its first line.
  enableCompileCache(compiledCodeFolder());
  // Everything else of the app, put together by scripts/build.ts.
  const app: typeof import('./shell/index.ts') = createRequire(import.meta.url)('../build/app.cjs');
  app.runApp();
} catch (error) {
  const { showStartFailure } = await import('./platform/desktop/start-failure.ts');
  await showStartFailure(error);
  process.exit(1);
}
