import { errorCode } from './errors.ts';

export function isProcessAlive(processId: number): boolean {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    // Any other error, such as a missing permission, means that the process exists.
    return errorCode(error) !== 'ESRCH';
  }
}
