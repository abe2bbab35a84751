import { requiredId } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isOneOf } from '../../common/records.ts';
import type { MyFilesFetch } from '../contracts.ts';
import { parseReadLimit } from '../limits.ts';
import type { FileSpaceChannels } from '../page-api.ts';

const READ_MODES = ['whole', 'head'] as const;
type ReadMode = (typeof READ_MODES)[number];

/** Handles page requests for reading and saving files of a file space. */
export function registerMyFilesFetchIpcHandlers(
  requests: PageRequestRegistry,
  { requests: channels }: FileSpaceChannels,
  fetch: MyFilesFetch,
  /** Returns the text by which pages tell owners apart. */
  scope: () => string | null,
): void {
  requests.handle(channels.download, ([id]) => fetch.download(requiredId(id, 'File id')));
  requests.handle(channels.read, ([id, maxBytes, mode, offset]) => {
    if (!isOneOf(READ_MODES, mode)) throw new Error('Read mode must be whole or head.');
    const file = requiredId(id, 'File id');
    return fetch.read(file, parseReadLimit(maxBytes), mode, readOffsetOf(offset, mode));
  });
  requests.handle(channels.workspace, scope);
}

function readOffsetOf(value: unknown, mode: ReadMode): number {
  if (value === undefined || value === 0) return 0;
  const offset = Number.isSafeInteger(value) ? Number(value) : -1;
  if (mode === 'head' && offset >= 0) return offset;
  throw new Error('Read offset must be a non-negative integer, and only for a head read.');
}
