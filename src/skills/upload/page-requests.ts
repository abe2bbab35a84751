import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isOneOf, isRecord, isText } from '../../common/records.ts';
import { isPlivexId, plivexAssistantIdOf } from '../assistants/records.ts';
import { SKILL_CATEGORIES, type SkillCategory } from './categories.ts';
import { assistantUploadProgress, assistantUploadRequests } from './page-api.ts';
import type { AssistantUpload } from './service.ts';

const MAX_TEXT_LENGTH = 128;
const MAX_CATEGORIES = 200;

/** Registers the page requests for uploading assistants. */
export function registerAssistantUploadIpc(
  requests: PageRequestRegistry,
  upload: AssistantUpload,
): void {
  requests.handle(assistantUploadRequests.plan, ([id]) => upload.plan(personalId(id)));
  requests.handle(assistantUploadRequests.run, ([request], sender) => {
    if (!isRecord(request) || !isShortText(request.digest)) {
      throw new Error('An upload run needs the assistant id and the confirmed plan digest.');
    }
    const { digest, force, recreate } = request;
    const run = {
      assistantId: personalId(request.assistantId),
      digest,
      force: force === true,
      recreate: recreate === true,
      skillCategories: categoriesOf(request.skillCategories),
    };
    return upload.run(run, (progress) => sender.push(assistantUploadProgress, progress));
  });
  requests.handle(assistantUploadRequests.copied, ([copy]) => {
    const original = isRecord(copy) && copy.workspaceAssistantId;
    if (!isRecord(copy) || !isText(original) || !isPlivexId(plivexAssistantIdOf(original))) {
      throw new Error(
        'A copy link needs the copy id and the workspace assistant id it was copied from.',
      );
    }
    return upload.linkCopy(personalId(copy.copyId), original);
  });
  requests.handle(assistantUploadRequests.uploaded, async () => ({
    ids: await upload.uploadedIds(),
  }));
}

function personalId(value: unknown): string {
  if (isPlivexId(value)) return value;
  throw new Error('An upload needs a personal assistant id.');
}

function isShortText(value: unknown): value is string {
  return isText(value) && value !== '' && value.length <= MAX_TEXT_LENGTH;
}

/** Leaves out invalid entries. */
function categoriesOf(value: unknown): ReadonlyMap<string, SkillCategory> {
  const chosen = new Map<string, SkillCategory>();
  if (!isRecord(value)) return chosen;
  for (const [name, category] of Object.entries(value).slice(0, MAX_CATEGORIES)) {
    if (isShortText(name) && isOneOf(SKILL_CATEGORIES, category)) chosen.set(name, category);
  }
  return chosen;
}
