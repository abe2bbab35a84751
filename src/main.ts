import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// The app runs from its sources. What was made of them at an earlier start halves the time until
// this one reaches its first line.
enableCompileCache(join(import.meta.dirname, '..', '.cache', 'compiled'));

try {
  const { createPlatform } = await import('./platform/index.ts');
  const { runApp } = await import('./shell/index.ts');
  runApp(createPlatform);
} catch (error) {
  const { showStartFailure } = await import('./platform/desktop/start-failure.ts');
  await showStartFailure(error);
  process.exit(1);
}
