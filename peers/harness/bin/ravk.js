// The app starts the agent runtime by this path, so it is JavaScript like the real one's.
import { runHarness } from '../harness.ts';

try {
  await runHarness();
} catch (error) {
  console.error(`RAVK entry failed: ${error.message}`);
  process.exitCode = 1;
}
