import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseJsonObject } from '../../common/records.ts';
import type { LaunchAgentRecord } from './record.ts';
import type { CommandResult, RunCommand } from './run-command.ts';

/** Manages the launch agents of one user through the tools of macOS. */
export type LaunchAgentTools = ReturnType<typeof createLaunchAgentTools>;

export function createLaunchAgentTools(run: RunCommand, userId: number | undefined) {
  const domain = `gui/${userId}`;
  const plutil = (...args: readonly string[]) => run('/usr/bin/plutil', ['-convert', ...args]);
  const launchctl = (...args: readonly string[]) => run('/bin/launchctl', args);

  return Object.freeze({
    /** Returns undefined if the file is not a property list, or contains values that JSON lacks. */
    async read(plistPath: string): Promise<LaunchAgentRecord | undefined> {
      const { code, stdout } = await plutil('json', '-o', '-', plistPath);
      return (code === 0 && parseJsonObject(stdout)) || undefined;
    },
    async write(plistPath: string, record: LaunchAgentRecord): Promise<void> {
      const folder = await mkdtemp(join(tmpdir(), 'ravk-launch-agent-'));
      try {
        const source = join(folder, 'agent.json');
        await writeFile(source, JSON.stringify(record));
        requireSuccess('plutil', await plutil('xml1', '-o', plistPath, source));
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },

    /** Rejects unless the service is known to have stopped. */
    async stop(label: string): Promise<void> {
      const stopped = await launchctl('bootout', `${domain}/${label}`);
      if (stopped.code === 0) return;
      // `bootout` also fails if the service was not loaded. `print` then fails for the service, but
      // not for the whole domain.
      const service = await launchctl('print', `${domain}/${label}`);
      const isGone = service.code !== null && service.code !== 0;
      if (isGone && (await launchctl('print', domain)).code === 0) return;
      requireSuccess('launchctl bootout', stopped);
    },
    async start(plistPath: string): Promise<void> {
      requireSuccess('launchctl bootstrap', await launchctl('bootstrap', domain, plistPath));
    },
    /** Prevents later starts, even if something installs the agent again. */
    async disable(label: string): Promise<void> {
      requireSuccess('launchctl disable', await launchctl('disable', `${domain}/${label}`));
    },
  });
}

function requireSuccess(command: string, { code, stderr }: CommandResult): void {
  if (code !== 0) throw new Error(stderr.trim() || `${command} exited ${code}`);
}
