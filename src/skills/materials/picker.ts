import { createHmac } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { describeError } from '../../common/errors.ts';
import type { Log } from '../../common/log.ts';
import type { PageRequestRegistry } from '../../common/page-channel.ts';
import { isOneOf } from '../../common/records.ts';
import type { PickFiles } from '../../platform/index.ts';
import { MATERIAL_KINDS, type MaterialKind } from '../assistants/records.ts';
import {
  assistantMaterialRequests,
  type MaterialPickResult,
  type PickedMaterial,
} from './page-api.ts';
import { materialPickerTitles } from './texts.ts';

const MAX_PICKED_MATERIALS = 100;

/** Lets the user pick local files or folders as materials for an assistant. */
export function registerMaterialPickerIpc(options: {
  readonly requests: PageRequestRegistry;
  readonly pickFiles: PickFiles;
  /** Shared with the harness, which accepts only paths that were signed with it. */
  readonly secret: string;
  readonly log: Log;
}): void {
  const { requests, pickFiles, secret } = options;
  const log = (line: string) => options.log(`[desktop] assistant materials: ${line}`);

  requests.handle(assistantMaterialRequests.pick, async ([kind]): Promise<MaterialPickResult> => {
    if (!isOneOf(MATERIAL_KINDS, kind)) {
      throw new Error('A material pick needs a kind: file or folder.');
    }
    const paths = await pickFiles({ kind: `${kind}s`, title: materialPickerTitles[kind] });
    if (paths.length > MAX_PICKED_MATERIALS) {
      return { picked: [], errorCode: 'too_many_materials' };
    }
    const picked: PickedMaterial[] = [];
    for (const path of paths) {
      const problem = await findProblem(path, kind);
      if (problem) log(problem);
      else picked.push({ kind, path, proof: proveMaterialPath(secret, kind, path) });
    }
    return { picked };
  });
}

/** Returns why a path cannot be used as material, or undefined if it can. */
async function findProblem(path: string, kind: MaterialKind): Promise<string | undefined> {
  if (resolve(path) !== path) return 'skipped a picked path that is not absolute and normalized';
  try {
    const stats = await stat(path);
    const hasKind = kind === 'folder' ? stats.isDirectory() : stats.isFile();
    return hasKind ? undefined : `skipped a picked path that is not a ${kind}`;
  } catch (error) {
    return `could not read a picked path: ${describeError(error)}`;
  }
}

/** Signs a path. The key is the secret as text, not the bytes that its digits stand for. */
function proveMaterialPath(secret: string, kind: MaterialKind, path: string): string {
  return createHmac('sha256', secret).update(`${kind}\n${path}`).digest('hex');
}
