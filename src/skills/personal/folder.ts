import { join } from 'node:path';

/** Returns the folder with the user's own skills. Each has a subfolder with its name. */
export function personalSkillsFolder(harnessHome: string): string {
  return join(harnessHome, 'skills');
}
