import { requiredId, requiredText } from '../../common/page-arguments.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import type { FileSpaceChannels } from '../channels.ts';
import type { MyFilesService } from '../contracts.ts';

const MAX_NAME_LENGTH = 1024;

/** What a page asks of a file space itself. Names are the server's to judge. */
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

/** A forgotten folder is not the root: a file would land there unasked. */
export function parentIdOf(value: unknown): string | null {
  if (value === undefined) throw new Error('Parent folder id is required (null for the root).');
  return value === null ? null : requiredId(value, 'Parent folder id');
}
