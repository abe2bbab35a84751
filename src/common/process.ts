import { errorCode } from './errors.ts';

export function isProcessAlive(processId: number): boolean {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    // Anything else, such as missing rights, means that there is one.
    return errorCode(error) !== 'ESRCH';
  }
}
