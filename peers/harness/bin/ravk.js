// The app starts the real agent runtime by the same path. `scripts/build.ts` creates the import.
import { runHarness } from '../build/harness.js';

await runHarness();
