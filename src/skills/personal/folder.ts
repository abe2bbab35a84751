import { join } from 'node:path';

/** Where the agent finds the person's own skills, each in a folder of its name. */
export function personalSkillsFolder(harnessHome: string): string {
  return join(harnessHome, 'skills');
}
