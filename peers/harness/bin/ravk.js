// JavaScript, because the app starts the real agent runtime by the same path.
import { runHarness } from '../harness.ts';

await runHarness();
