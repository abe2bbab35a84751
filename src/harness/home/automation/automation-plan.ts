import { isDeepStrictEqual } from 'node:util';
import { errorClassOf } from '../../../common/errors.ts';
import type { Log } from '../../../common/log.ts';
import { isRecord, isText } from '../../../common/records.ts';
import type { ResolveWorkspace } from '../workspace-folders.ts';
import {
  moveToNewSessions,
  omit,
  parseTask,
  type RunRecord,
  runsWithResults,
  type ScheduledTask,
  virtualSessionOf,
  withoutDeskFields,
} from './automation-task.ts';
import {
  type Fields,
  type HarnessStorageDocument,
  MigrationError,
  parseDocument,
  type Table,
  tableOf,
} from './storage-document.ts';

/** A store that is undefined does not change. */
export interface MigrationPlan {
  readonly schedule?: HarnessStorageDocument;
  readonly desktop?: HarnessStorageDocument;
  readonly counts: MigrationCounts;
}

export interface MigrationCounts {
  /** Number of changed tasks. */
  readonly tasks: number;
  /** Number of runs that are new in the desktop store. */
  readonly runs: number;
  readonly journals: number;
  readonly retargeted: number;
}

type Tasks = ReadonlyMap<string, ScheduledTask>;

/**
 * Plans how to move the app's fields from the schedule to the desktop store. Returns undefined if
 * there is nothing to move. If only the desktop store could be written, planning again has the same
 * result.
 */
export async function planMigration(options: {
  readonly schedule: Fields;
  readonly desktop: Fields | undefined;
  readonly resolveWorkspace: ResolveWorkspace;
  readonly note: Log;
}): Promise<MigrationPlan | undefined> {
  const schedule = parseDocument(options.schedule, 'schedule');
  if (schedule.unit.version !== 1) return undefined;
  const desktop = parseDesktopStore(options.desktop);
  const tasks = new Map(
    [...tableOf(schedule, 'tasks')].map(([id, task]) => [id, parseTask(id, task)]),
  );

  // An edit that was never saved must not decide in which folder a task runs.
  const oldConfigs = tableOf(desktop, 'configs');
  const configs = settleJournals(oldConfigs, tasks);
  const journals = [...configs].filter(([id, config]) => config !== oldConfigs.get(id)).length;
  const oldRuns = tableOf(desktop, 'runs');
  const runs = moveRuns(oldRuns, tasks);

  const moved = new Map<string, ScheduledTask>();
  let retargeted = 0;
  for (const [id, task] of tasks) {
    const session = virtualSessionOf(task);
    const clean = withoutDeskFields(task);
    if (session === undefined) {
      moved.set(id, clean);
    } else {
      retargeted += 1;
      moved.set(
        id,
        moveToNewSessions(clean, session, await findFolder(id, configs.get(id), options)),
      );
    }
  }
  const changed = [...tasks].filter(([id, task]) => !isDeepStrictEqual(task, moved.get(id))).length;
  const desktopChanged = journals > 0 || !isDeepStrictEqual(runs, oldRuns);
  if (changed === 0 && !desktopChanged) return undefined;
  return {
    ...(changed > 0 && { schedule: nextVersion(schedule, { tasks: moved }) }),
    ...(desktopChanged && { desktop: nextVersion(desktop, { configs, runs }) }),
    counts: { tasks: changed, runs: runs.size - oldRuns.size, journals, retargeted },
  };
}

/** Returns an empty store if there is none. */
function parseDesktopStore(value: Fields | undefined): HarnessStorageDocument {
  const name = 'desktop_automation';
  const { unit, global, tables } = value
    ? parseDocument(value, name)
    : { unit: { name, version: 1 }, tables: {} };
  if (unit.version !== 1 && unit.version !== 2) {
    throw new MigrationError('plan', `${name}: unexpected version ${unit.version}`);
  }
  return { unit, global: global ?? null, tables };
}

function nextVersion(
  store: HarnessStorageDocument,
  tables: Readonly<Record<string, Table>>,
): HarnessStorageDocument {
  const records = Object.entries(tables).map(([name, table]) => [name, Object.fromEntries(table)]);
  return {
    ...store,
    unit: { ...store.unit, version: 2 },
    tables: { ...store.tables, ...Object.fromEntries(records) },
  };
}

/**
 * Completes or undoes edits that were interrupted. An edit was saved if its token is in the
 * schedule.
 */
function settleJournals(configs: Table, tasks: Tasks): Table {
  const settle = (id: string, config: unknown): unknown => {
    const journal = isRecord(config) ? config.pendingEdit : undefined;
    if (!isRecord(config) || !isRecord(journal) || !isText(journal.token)) return config;
    if (journal.token === tasks.get(id)?.editToken) return omit(config, 'pendingEdit');
    // The previous settings may contain another edit that was never saved.
    if (isRecord(journal.previous)) return settle(id, journal.previous);
    const reason = `task ${id} has an edit journal without previous settings`;
    throw new MigrationError('plan', `desktop_automation: ${reason}`);
  };
  return new Map([...configs].map(([id, config]) => [id, settle(id, config)]));
}

/** Results that the desktop store already has are kept. */
function moveRuns(known: Table, tasks: Tasks): Table {
  const runs = new Map(known);
  for (const [scheduleId, task] of tasks) {
    for (const run of runsWithResults(task)) {
      const key = `${scheduleId}/${run.messageId}`;
      const existing = runs.get(key);
      const earlier = isRecord(existing) ? existing : {};
      const failure = earlier.failure ?? run.failure;
      const pushDelivery = earlier.pushDelivery ?? run.pushDelivery;
      runs.set(key, {
        scheduleId,
        messageId: run.messageId,
        at: isText(earlier.at) ? earlier.at : runTime(run),
        ...(failure !== undefined && { failure }),
        ...(pushDelivery !== undefined && { pushDelivery }),
      });
    }
  }
  return runs;
}

/** Returns the time of the run's latest result. */
function runTime({ failure, pushDelivery, deliveredAt }: RunRecord): string {
  const times = [failure, pushDelivery]
    .map((result) => isRecord(result) && result.at)
    .filter(isText);
  return times.sort().at(-1) ?? (isText(deliveredAt) ? deliveredAt : new Date(0).toISOString());
}

/** Returns the folder of the workspace in the task's settings. Returns null if it is unknown. */
async function findFolder(
  id: string,
  config: unknown,
  { resolveWorkspace, note }: { readonly resolveWorkspace: ResolveWorkspace; readonly note: Log },
): Promise<string | null> {
  const workspaceId = isRecord(config) ? config.workspaceId : undefined;
  const folder = isText(workspaceId)
    ? await resolveWorkspace(workspaceId).catch((error) => {
        const reason = errorClassOf(error);
        throw new MigrationError(
          'plan',
          `schedule: task ${id} workspace lookup failed (${reason})`,
        );
      })
    : null;
  if (folder !== null) return folder;
  const reason = isText(workspaceId)
    ? `workspace ${workspaceId} has no registered directory`
    : 'no Desk config names its workspace';
  note(
    `[desktop] automation migration warning at plan: task ${id} keeps a new-session target without a directory (${reason}); its runs still resolve the configured workspace`,
  );
  return null;
}
