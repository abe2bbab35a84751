import { isRecord, isText, nonEmptyText } from '../../../common/records.ts';
import { type Fields, MigrationError } from './storage-document.ts';

/** A task in version 1 of the schedule, which also contains fields of the app. */
export interface ScheduledTask extends Fields {
  readonly lastDelivery?: RunRecord;
  readonly deliveryHistory?: Fields & { readonly records: readonly RunRecord[] };
}

/** One run of a task. If it has a result of the app, it also has a message id. */
export type RunRecord = Fields;

/** Fields of a run record that belong to the app. */
const RESULTS = ['failure', 'pushDelivery'];
const V1_RECEIPT_KEYS = ['scheduledAt', 'deliveredAt', 'messageId', 'prompt', ...RESULTS];
const V1_TASK_KEYS = [
  'sessionId',
  'record',
  'status',
  'editToken',
  'lastDelivery',
  'deliveryHistory',
];
/** Starts the session id of a task that gets a session only when it runs. */
const VIRTUAL_SESSION_PREFIX = 'automation-';

/** Throws if there is an unknown field, because it is unclear how to migrate it. */
export function parseTask(id: string, value: unknown): ScheduledTask {
  const createError = (problem: string) =>
    new MigrationError('plan', `schedule: task ${id} ${problem}`);
  const checkRunRecord = (record: unknown) => {
    if (!isRecord(record)) throw createError('has a run record that is not an object');
    const unknown = unknownField(record, V1_RECEIPT_KEYS);
    if (unknown !== undefined)
      throw createError(`has a run record with unknown field "${unknown}"`);
    if (hasResults(record) && nonEmptyText(record.messageId) === undefined) {
      throw createError('has a run record without a message id');
    }
  };

  if (!isRecord(value)) throw createError('is not an object');
  const unknown = unknownField(value, V1_TASK_KEYS);
  if (unknown !== undefined) throw createError(`has unknown field "${unknown}"`);
  if (value.lastDelivery !== undefined) checkRunRecord(value.lastDelivery);
  const { deliveryHistory } = value;
  if (deliveryHistory !== undefined) {
    if (!isRecord(deliveryHistory) || !Array.isArray(deliveryHistory.records)) {
      throw createError('has an unreadable run history');
    }
    deliveryHistory.records.forEach(checkRunRecord);
  }
  return value as ScheduledTask;
}

/** Returns the runs with results of the app. The latest run may be included twice. */
export function runsWithResults(task: ScheduledTask): readonly RunRecord[] {
  const { lastDelivery, deliveryHistory } = task;
  return [...(lastDelivery ? [lastDelivery] : []), ...(deliveryHistory?.records ?? [])].filter(
    hasResults,
  );
}

export function virtualSessionOf({ sessionId }: ScheduledTask): string | undefined {
  return isText(sessionId) && sessionId.startsWith(VIRTUAL_SESSION_PREFIX) ? sessionId : undefined;
}

/** Returns the task without the app's fields. */
export function withoutDeskFields(task: ScheduledTask): ScheduledTask {
  return mapRuns(omit(task, 'editToken'), (run) => omit(run, ...RESULTS));
}

/** Replaces the virtual session by a new session for each run, in this folder if there is one. */
export function moveToNewSessions(
  task: ScheduledTask,
  session: string,
  cwd: string | null,
): ScheduledTask {
  return {
    ...mapRuns(omit(task, 'sessionId'), (run) => ({ ...run, targetSessionId: session })),
    target: { kind: 'new', create: cwd === null ? {} : { cwd } },
  };
}

export function omit(fields: Fields, ...names: readonly string[]): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)));
}

function mapRuns(task: ScheduledTask, change: (run: RunRecord) => RunRecord): ScheduledTask {
  const { lastDelivery, deliveryHistory: history } = task;
  return {
    ...task,
    ...(lastDelivery && { lastDelivery: change(lastDelivery) }),
    ...(history && { deliveryHistory: { ...history, records: history.records.map(change) } }),
  };
}

function hasResults(run: RunRecord): boolean {
  return RESULTS.some((name) => Object.hasOwn(run, name));
}

function unknownField(value: Fields, known: readonly string[]): string | undefined {
  return Object.keys(value).find((key) => !known.includes(key));
}
