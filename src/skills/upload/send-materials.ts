import { foldedName } from '../../common/file-names.ts';
import type {
  CachedCopy,
  DirectUploadResult,
  DirectUploads,
  MaterialSpace,
  MyFilesService,
} from '../../library/contracts.ts';
import type { MyFileNode } from '../../library/records.ts';
import { MAX_MATERIAL_NAME_LENGTH } from '../assistants/records.ts';
import type { SentContents } from './links.ts';
import { createNodeTree, type NodeTree } from './node-tree.ts';
import type { StageFailure, UploadFailureReason } from './records.ts';
import { materialKey, type UploadMaterial } from './source-record.ts';
import { contentHashOf, isAlreadyUploaded, type SurveyedFile } from './survey.ts';
import { findFreeName, folderSegment } from './target-names.ts';

export interface UploadSpaces {
  readonly teamSpace: Pick<MyFilesService, 'list' | 'createFolder'> &
    Pick<DirectUploads, 'uploadFile'>;
  readonly myFiles: Pick<MaterialSpace, 'list' | 'ensure'>;
}

/** A material that is not in Team Space yet, or was changed since. */
export interface MaterialToSend {
  readonly material: UploadMaterial;
  readonly name: string;
  readonly files: readonly SurveyedFile[];
}

export interface SendMaterialsOptions {
  readonly spaces: UploadSpaces;
  readonly assistantName: string;
  /** Where earlier uploads have put the materials, by their keys. */
  readonly sent: ReadonlyMap<string, string>;
  /** What other assistants have among their materials, and is not ours to change. Absent: nobody knows. */
  readonly others: ReadonlySet<string> | undefined;
  readonly contents: SentContents;
  /** Ids of the Team Space files that the assistant uses itself. */
  readonly teamMaterials: ReadonlySet<string>;
  readonly isStillSignedIn: () => boolean;
  readonly onFileSent: (nodeId: string, hash: string | null | undefined) => void;
  /** Told where each material lies: a folder before it is filled. */
  readonly onPlaced: (key: string, nodeId: string) => Promise<void>;
}

/** In the top folder of Team Space; each assistant has a folder in it. */
const UPLOAD_MATERIALS_FOLDER = '助手资料';
/** To make a folder, while colleagues do the same. */
const ATTEMPTS = 5;

const REASONS: ReadonlyMap<string, UploadFailureReason> = new Map([
  ['offline', 'offline'],
  ['signed-out', 'signed-out'],
  ['forbidden', 'forbidden'],
  ['profile-incomplete', 'profile-incomplete'],
  ['quota-exceeded', 'quota-exceeded'],
  ['file-too-large', 'file-too-large'],
  ['read-failed', 'material-unreadable'],
  ['changed', 'material-unreadable'],
  ['not-a-file', 'material-unreadable'],
  ['unconfigured', 'team-space-unavailable'],
  ['storage-unavailable', 'team-space-unavailable'],
]);

/** Ends the sending. Never leaves this file. */
class Stop extends Error {
  readonly failure: StageFailure;

  constructor(reason: UploadFailureReason, material: string) {
    super(reason);
    this.failure = { reason, material };
  }
}

function stop(kind: string, material: string): Stop {
  return new Stop(REASONS.get(kind) ?? 'failed', material);
}

/** Puts the materials into Team Space, where they were put before if they are still there. */
export async function sendMaterials(
  materials: readonly MaterialToSend[],
  options: SendMaterialsOptions,
): Promise<StageFailure | undefined> {
  try {
    await send(materials, options);
    return undefined;
  } catch (error) {
    if (error instanceof Stop) return error.failure;
    throw error;
  }
}

async function send(
  materials: readonly MaterialToSend[],
  options: SendMaterialsOptions,
): Promise<void> {
  const { assistantName, sent, others, contents, teamMaterials, onFileSent, onPlaced } = options;
  const spaces = whileSignedIn(options);
  const { teamSpace } = spaces;
  const answer = await teamSpace.list();
  if (answer.kind !== 'live') throw stop(answer.kind, UPLOAD_MATERIALS_FOLDER);
  const tree = createNodeTree(answer.listing.nodes);
  const space = { tree, teamSpace };
  const root = await folderIn(space, null, UPLOAD_MATERIALS_FOLDER, UPLOAD_MATERIALS_FOLDER);
  const homeName = folderSegment(assistantName);
  const isNoMaterial = ({ id }: MyFileNode) => !others?.has(id);
  const home = await folderIn(space, root.id, homeName, assistantName, isNoMaterial);

  async function sendOne(
    file: SurveyedFile,
    target: FilePlace,
    shownAs: string,
  ): Promise<MyFileNode> {
    const there = isAlreadyUploaded(file, target.earlier, contents) ? target.earlier : undefined;
    const node = there ?? (await sendFile(spaces, file, target, shownAs));
    tree.put(node);
    onFileSent(node.id, there ? contentHashOf(file) : node.sha256);
    return node;
  }

  /** Colleagues' apps drop an assistant that uses the same file for two materials. */
  const placed = new Set<string>();
  const isFree = ({ id }: MyFileNode) => !placed.has(id);
  const isShort = ({ name }: MyFileNode) => name.length <= MAX_MATERIAL_NAME_LENGTH;
  /** An earlier upload may have used a colleague's file with the same content. */
  const isOurs = ({ id, parentId }: MyFileNode) =>
    others?.has(id) === false && tree.get(parentId ?? '')?.parentId === root.id;

  for (const { material, name, files } of materials) {
    const key = materialKey(material);
    const before = tree.get(sent.get(key));
    const earlier = before && isShort(before) ? before : undefined;
    if (material.kind === 'file') {
      const target = {
        folderId: home.id,
        name: placeIn(tree, home.id, folderSegment(name), isFree).name,
        earlier: earlier && isFree(earlier) ? earlier : undefined,
        mayReplace: earlier !== undefined && isOurs(earlier),
        mayUseDuplicate: (node: MyFileNode) =>
          isFree(node) && isShort(node) && !teamMaterials.has(node.id),
      };
      for (const file of files) {
        const { id } = await sendOne(file, target, name);
        placed.add(id);
        await onPlaced(key, id);
      }
      continue;
    }
    const isStillThere = earlier?.kind === 'folder' && earlier.parentId === home.id;
    // Any other folder of that name is a colleague's, whose assistant is called the same.
    const folder = isStillThere
      ? earlier
      : await folderIn(space, home.id, folderSegment(name), name, () => false);
    await onPlaced(key, folder.id);
    for (const file of files) {
      const shownAs = `${name}/${file.segments.join('/')}`;
      let parent = folder;
      for (const part of file.target.slice(0, -1)) {
        parent = await folderIn(space, parent.id, part, shownAs);
      }
      const isFile = ({ kind }: MyFileNode) => kind === 'file';
      const { name: free, node } = placeIn(tree, parent.id, file.target.at(-1) ?? '', isFile);
      const target = {
        folderId: parent.id,
        name: free,
        earlier: node,
        mayReplace: true,
        mayUseDuplicate: (duplicate: MyFileNode) =>
          duplicate.parentId === parent.id && foldedName(duplicate.name) === foldedName(free),
      };
      await sendOne(file, target, shownAs);
    }
  }
}

/** The same spaces, which end the sending as soon as they are somebody else's. */
function whileSignedIn({ spaces, isStillSignedIn }: SendMaterialsOptions): UploadSpaces {
  const { teamSpace, myFiles } = spaces;
  const guarded =
    <Arguments extends readonly unknown[], Answer>(act: (...values: Arguments) => Answer) =>
    (...values: Arguments): Answer => {
      if (!isStillSignedIn()) throw new Stop('signed-out', UPLOAD_MATERIALS_FOLDER);
      return act(...values);
    };
  return {
    teamSpace: {
      list: guarded(teamSpace.list),
      createFolder: guarded(teamSpace.createFolder),
      uploadFile: guarded(teamSpace.uploadFile),
    },
    myFiles: { list: guarded(myFiles.list), ensure: guarded(myFiles.ensure) },
  };
}

interface Space {
  readonly tree: NodeTree;
  readonly teamSpace: UploadSpaces['teamSpace'];
}

/** The folder of that name, made when there is none. */
async function folderIn(
  { tree, teamSpace }: Space,
  parentId: string | null,
  wanted: string,
  shownAs: string,
  mayUse: (folder: MyFileNode) => boolean = () => true,
): Promise<MyFileNode> {
  const isUsable = (node: MyFileNode) => node.kind === 'folder' && mayUse(node);
  for (let attempt = 1; ; attempt += 1) {
    const { name, node } = placeIn(tree, parentId, wanted, isUsable);
    if (node) return node;
    const made = await teamSpace.createFolder(parentId, name);
    if (made.kind === 'ok') {
      tree.put(made.value);
      return made.value;
    }
    // A colleague has just made one of that name.
    const isOvertaken = made.kind === 'name-conflict' && attempt < ATTEMPTS;
    const answer = isOvertaken ? await teamSpace.list() : undefined;
    if (answer?.kind !== 'live') throw stop(made.kind, shownAs);
    for (const each of answer.listing.nodes) if (each.parentId === parentId) tree.put(each);
  }
}

/**
 * Where something of that name goes, and what stands there already. What may not be used keeps its
 * name, and the next number is looked at: so the same place is found at every upload.
 */
function placeIn(
  tree: NodeTree,
  parentId: string | null,
  wanted: string,
  mayUse: (node: MyFileNode) => boolean,
): { readonly name: string; readonly node: MyFileNode | undefined } {
  const standing = new Map(tree.children(parentId).map((node) => [node.name.toLowerCase(), node]));
  const name = findFreeName(wanted, (candidate) => {
    const node = standing.get(candidate);
    return node !== undefined && !mayUse(node);
  });
  return { name, node: standing.get(name.toLowerCase()) };
}

interface FilePlace {
  readonly folderId: string;
  readonly name: string;
  /** What an earlier upload has put there. */
  readonly earlier: MyFileNode | undefined;
  readonly mayReplace: boolean;
  /** Returns true if a file that the server calls a duplicate will do instead. */
  readonly mayUseDuplicate: (existing: MyFileNode) => boolean;
}

async function sendFile(
  { teamSpace, myFiles }: UploadSpaces,
  file: SurveyedFile,
  { folderId, name, earlier, mayReplace, mayUseDuplicate }: FilePlace,
  shownAs: string,
): Promise<MyFileNode> {
  const known = earlier?.kind === 'file' && earlier.sha256 !== null ? earlier : undefined;
  const path = await localPathOf(myFiles, file, shownAs);
  const sendNew = (namePolicy?: 'new') =>
    teamSpace.uploadFile(path, folderId, undefined, { name, ...(namePolicy && { namePolicy }) });
  const isUnusable = (outcome: DirectUploadResult) =>
    outcome.kind === 'skipped' && !(outcome.existing && mayUseDuplicate(outcome.existing));
  let result: DirectUploadResult;
  if (known?.sha256 && mayReplace) {
    const replace = { id: known.id, sha256: known.sha256 };
    const options = { name: known.name, replace };
    result = await teamSpace.uploadFile(path, known.parentId, undefined, options);
    const isLost =
      result.kind === 'failed' && ['replace-conflict', 'not-found'].includes(result.failure);
    if (isLost) result = await sendNew();
  } else {
    result = await sendNew();
  }
  if (isUnusable(result)) result = await sendNew('new');
  if (result.kind === 'failed') throw stop(result.failure, shownAs);
  const node = result.kind === 'uploaded' ? result.node : result.existing;
  if (!node || isUnusable(result)) throw new Stop('failed', shownAs);
  return node;
}

async function localPathOf(
  myFiles: UploadSpaces['myFiles'],
  { origin }: SurveyedFile,
  shownAs: string,
): Promise<string> {
  if (origin.kind === 'local') return origin.path;
  const { id, byteSize, sha256 } = origin.node;
  const copy: CachedCopy = await myFiles.ensure({ id, byteSize: byteSize ?? 0, sha256 });
  if (copy.kind === 'ok') return copy.path;
  const isTold = copy.kind === 'offline' || copy.kind === 'signed-out';
  throw new Stop(isTold ? copy.kind : 'material-unreadable', shownAs);
}
