import { createRequire, enableCompileCache } from 'node:module';

try {
  const { detachFromConsole } = await import('./platform/desktop/relaunch.ts');
  detachFromConsole();
  const { compiledCodeFolder } = await import('./platform/desktop/compiled-code.ts');
  // Reuses the compiled code of an earlier start, which halves the time to load the app.
  enableCompileCache(compiledCodeFolder());
  // The rest of the app, which scripts/build.ts bundles into one file.
  const app: typeof import('./shell/index.ts') = createRequire(import.meta.url)('../build/app.cjs');
  app.runApp();
} catch (error) {
  const { showStartFailure } = await import('./platform/desktop/start-failure.ts');
  await showStartFailure(error);
  process.exit(1);
}
