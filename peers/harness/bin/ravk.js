// The app starts the agent runtime by this path, so it is JavaScript as the real one's is.
import { runHarness } from '../harness.ts';

await runHarness();
