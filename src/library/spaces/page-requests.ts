import { requiredId, requiredText } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { MyFilesService } from '../contracts.ts';
import type { FileSpaceChannels } from '../page-api.ts';

const MAX_NAME_LENGTH = 1024;

/** Handles page requests for listing and changing files. The server checks the names. */
export function registerMyFilesIpcHandlers(
  requests: PageRequestRegistry,
  { requests: channels }: FileSpaceChannels,
  service: MyFilesService,
): void {
  requests.handle(channels.list, () => service.list());
  requests.handle(channels.createFolder, ([parentId, name]) =>
    service.createFolder(parentIdOf(parentId), requiredText(name, 'Folder name', MAX_NAME_LENGTH)),
  );
  requests.handle(channels.rename, ([id, name]) =>
    service.rename(requiredId(id, 'Node id'), requiredText(name, 'Name', MAX_NAME_LENGTH)),
  );
  requests.handle(channels.move, ([id, parentId]) =>
    service.move(requiredId(id, 'Node id'), parentIdOf(parentId)),
  );
  requests.handle(channels.remove, ([id]) => service.remove(requiredId(id, 'Node id')));
}

/** Parses a parent folder's id. Throws if it is missing, because the file would end up in the root. */
export function parentIdOf(value: unknown): string | null {
  if (value === undefined) throw new Error('Parent folder id is required (null for the root).');
  return value === null ? null : requiredId(value, 'Parent folder id');
}
