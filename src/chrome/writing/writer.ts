import { type AgentClipboards, HighRiskConfirmations } from '../../page-automation/index.ts';
import type { ChromeConfirmBroker } from '../session/confirm-broker.ts';
import type { ChromeOperations } from '../session/operations.ts';
import type { ChromeWrites } from '../tabs/chrome-tab.ts';
import { createAskUser } from './ask-user.ts';
import { createComputer } from './computer.ts';
import { createFileUpload } from './file-upload.ts';
import { createFormInput } from './form-input.ts';
import { createWriteGate, type WriteGateOptions } from './write-gate.ts';

export interface ChromeWriterOptions extends Omit<WriteGateOptions, 'ask' | 'confirmations'> {
  readonly clipboards: Pick<AgentClipboards, 'of'>;
  readonly broker: ChromeConfirmBroker;
  readonly operations: ChromeOperations;
}

/** Creates the tools that change pages in the user's Chrome. Each change is authorized first. */
export function createChromeWriter(options: ChromeWriterOptions): ChromeWrites {
  const { host, clipboards, operations } = options;
  const authorize = createWriteGate({
    ...options,
    confirmations: new HighRiskConfirmations(),
    ask: createAskUser(options),
  });
  const parts = { host, authorize, clipboards, operations };
  return Object.freeze<ChromeWrites>({
    computer: createComputer(parts),
    formInput: createFormInput(parts),
    fileUpload: createFileUpload(parts),
  });
}
