import { foldedName } from '../../common/file-names.ts';
import type {
  CachedCopy,
  DirectUploadOptions,
  DirectUploadResult,
  DirectUploads,
  MaterialSpace,
  MyFilesService,
} from '../../library/contracts.ts';
import type { MyFileNode } from '../../library/records.ts';
import { MAX_MATERIAL_NAME_LENGTH } from '../assistants/records.ts';
import type { SentFiles, SentVersion } from './links.ts';
import { createNodeTree, type NodeTree } from './node-tree.ts';
import type { StageFailure, UploadFailureReason } from './records.ts';
import { materialKey, type UploadMaterial } from './source-record.ts';
import { contentHashOf, isAlreadyUploaded, type SurveyedFile } from './survey.ts';
import { toTeamSpaceName } from './target-names.ts';

export interface UploadSpaces {
  readonly teamSpace: Pick<MyFilesService, 'list' | 'createFolder'> &
    Pick<DirectUploads, 'uploadFile'>;
  readonly myFiles: Pick<MaterialSpace, 'list' | 'ensure'>;
}

/** A material to copy to Team Space, as far as it is not there yet. */
export interface MaterialToSend {
  readonly material: UploadMaterial;
  readonly name: string;
  readonly files: readonly SurveyedFile[];
}

export interface SendMaterialsOptions {
  readonly spaces: UploadSpaces;
  readonly assistantName: string;
  /** Ids that the materials got in earlier uploads, by their keys. */
  readonly earlierNodes: ReadonlyMap<string, string>;
  /** Ids of files that other assistants use, which must not change. */
  readonly materialsOfOthers: ReadonlySet<string>;
  readonly sentFiles: SentFiles;
  /** Team Space as the confirmed plan saw it. Versions that colleagues have saved since are kept. */
  readonly confirmedTree: NodeTree;
  /** Ids of the Team Space files that the assistant uses itself. */
  readonly teamMaterials: ReadonlySet<string>;
  readonly isStillSignedIn: () => boolean;
  /** Called before the server is asked to complete the upload of a file. */
  readonly onSending: (nodeId: string, version: SentVersion) => Promise<void>;
  /** Called after each file, also if Team Space had it already. */
  readonly onFileSent: (nodeId: string, sha256: string | null | undefined) => void;
  /**
   * Called with the id of each material before the server is asked to complete its upload, and
   * again if another file is used in the end.
   */
  readonly onPlaced: (key: string, nodeId: string) => Promise<void>;
}

/** Top-level folder in Team Space. It contains a folder for each assistant. */
const UPLOAD_MATERIALS_FOLDER = '助手资料';
/** Colleagues may create a folder with the same name at the same moment. */
const MAX_CREATE_FOLDER_ATTEMPTS = 5;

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

/** Thrown to stop the upload of the materials. Caught in this file. */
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

/**
 * Copies the materials to Team Space. Updates the copies of earlier uploads if they still exist.
 */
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
  const {
    assistantName,
    earlierNodes,
    materialsOfOthers,
    sentFiles,
    confirmedTree,
    teamMaterials,
    onSending,
    onFileSent,
    onPlaced,
  } = options;
  const spaces = whileSignedIn(options);
  const { teamSpace } = spaces;
  const list = await teamSpace.list();
  if (list.kind !== 'live') throw stop(list.kind, UPLOAD_MATERIALS_FOLDER);
  const tree = createNodeTree(list.listing.nodes);
  const space = { tree, teamSpace };
  const root = await findOrCreateFolder(
    space,
    null,
    UPLOAD_MATERIALS_FOLDER,
    UPLOAD_MATERIALS_FOLDER,
  );
  const homeName = toTeamSpaceName(assistantName);
  /** False for a folder that another assistant uses as a material. Nothing may be added to it. */
  const isAssistantFolder = ({ id }: MyFileNode) => !materialsOfOthers.has(id);
  const home = await findOrCreateFolder(space, root.id, homeName, assistantName, isAssistantFolder);

  async function sendOne(
    file: SurveyedFile,
    target: FileTarget,
    shownAs: string,
  ): Promise<MyFileNode> {
    const uploaded = isAlreadyUploaded(file, target.earlier, sentFiles)
      ? target.earlier
      : undefined;
    const confirmedSha256 = confirmedTree.get(target.earlier?.id)?.sha256;
    const node =
      uploaded ?? (await sendFile(spaces, file, { ...target, confirmedSha256 }, shownAs));
    tree.put(node);
    onFileSent(node.id, uploaded ? contentHashOf(file) : node.sha256);
    return node;
  }

  /** Colleagues' apps drop an assistant that uses the same file for two materials. */
  const used = new Set<string>();
  const isFree = ({ id }: MyFileNode) => !used.has(id);
  /** Colleagues' apps also drop an assistant if a material has a longer name. */
  const isShort = ({ name }: MyFileNode) => name.length <= MAX_MATERIAL_NAME_LENGTH;
  /** Returns true for a file or folder that an upload has put into the folder of an assistant. */
  const isCopy = ({ parentId }: MyFileNode) => tree.get(parentId ?? '')?.parentId === root.id;
  /**
   * Returns true for a copy that only this assistant uses, and false for a colleague's file that an
   * earlier upload has used because it has the same content.
   */
  const isOurs = (node: MyFileNode) => !materialsOfOthers.has(node.id) && isCopy(node);

  async function sendFileMaterial(
    { material, name, files }: MaterialToSend,
    earlier: MyFileNode | undefined,
  ): Promise<void> {
    const key = materialKey(material);
    /** False for the copy of another assistant, which may change with its next upload. */
    const mayUse = (node: MyFileNode) =>
      isFree(node) && (!isCopy(node) || node.id === earlierNodes.get(key));
    const target: FileTarget = {
      folderId: home.id,
      name: tree.findName(home.id, toTeamSpaceName(name), mayUse).name,
      earlier: earlier && isFree(earlier) ? earlier : undefined,
      mayReplace: earlier !== undefined && isOurs(earlier),
      mayUseDuplicate: (node) => mayUse(node) && isShort(node) && !teamMaterials.has(node.id),
      async onSending(id, version) {
        await onSending(id, version);
        await onPlaced(key, id);
      },
    };
    for (const file of files) {
      const { id } = await sendOne(file, target, name);
      used.add(id);
      await onPlaced(key, id);
    }
  }

  async function sendFolderMaterial(
    { material, name, files }: MaterialToSend,
    earlier: MyFileNode | undefined,
  ): Promise<void> {
    // After the assistant was renamed, its folder stays, with the corrections of colleagues.
    const isInPlace =
      earlier?.kind === 'folder' && (earlier.parentId === home.id || isOurs(earlier));
    // Another folder with this name can belong to another assistant with the same name, even if it is
    // empty.
    const folder = isInPlace
      ? earlier
      : await findOrCreateFolder(space, home.id, toTeamSpaceName(name), name, () => false);
    await onPlaced(materialKey(material), folder.id);
    for (const file of files) {
      const shownAs = `${name}/${file.segments.join('/')}`;
      let parent = folder;
      for (const part of file.target.slice(0, -1)) {
        parent = await findOrCreateFolder(space, parent.id, part, shownAs);
      }
      const isFile = ({ kind }: MyFileNode) => kind === 'file';
      const { name: free, node } = tree.findName(parent.id, file.target.at(-1) ?? '', isFile);
      const target: FileTarget = {
        root: material.source === 'local' ? material.ref : undefined,
        folderId: parent.id,
        name: free,
        earlier: node,
        mayReplace: true,
        mayUseDuplicate: (duplicate) =>
          duplicate.parentId === parent.id && foldedName(duplicate.name) === foldedName(free),
        onSending,
      };
      await sendOne(file, target, shownAs);
    }
  }

  for (const each of materials) {
    const node = tree.get(earlierNodes.get(materialKey(each.material)));
    const earlier = node && isShort(node) ? node : undefined;
    if (each.material.kind === 'file') await sendFileMaterial(each, earlier);
    else await sendFolderMaterial(each, earlier);
  }
}

/** Wraps the file spaces, so that each call throws once the user has signed out. */
function whileSignedIn({ spaces, isStillSignedIn }: SendMaterialsOptions): UploadSpaces {
  const { teamSpace, myFiles } = spaces;
  const guarded =
    <Arguments extends readonly unknown[], Result>(act: (...values: Arguments) => Result) =>
    (...values: Arguments): Result => {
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

/** Returns the folder with this name. Creates it if there is none. */
async function findOrCreateFolder(
  { tree, teamSpace }: Space,
  parentId: string | null,
  wanted: string,
  shownAs: string,
  mayUse: (folder: MyFileNode) => boolean = () => true,
): Promise<MyFileNode> {
  const isUsable = (node: MyFileNode) => node.kind === 'folder' && mayUse(node);
  for (let attempt = 1; ; attempt += 1) {
    const { name, node } = tree.findName(parentId, wanted, isUsable);
    if (node) return node;
    const made = await teamSpace.createFolder(parentId, name);
    if (made.kind === 'ok') {
      tree.put(made.value);
      return made.value;
    }
    // A colleague has just created a folder with this name.
    const wasTooLate = made.kind === 'name-conflict' && attempt < MAX_CREATE_FOLDER_ATTEMPTS;
    const list = wasTooLate ? await teamSpace.list() : undefined;
    if (list?.kind !== 'live') throw stop(made.kind, shownAs);
    for (const each of list.listing.nodes) if (each.parentId === parentId) tree.put(each);
  }
}

interface FileTarget {
  /** The local folder that the file belongs to. No link may lead out of it. */
  readonly root?: string | undefined;
  readonly folderId: string;
  readonly name: string;
  /** The copy from an earlier upload. */
  readonly earlier: MyFileNode | undefined;
  readonly mayReplace: boolean;
  /** Returns true if a file that the server calls a duplicate will do instead. */
  readonly mayUseDuplicate: (existing: MyFileNode) => boolean;
  readonly onSending: SendMaterialsOptions['onSending'];
}

async function sendFile(
  { teamSpace, myFiles }: UploadSpaces,
  file: SurveyedFile,
  target: FileTarget & {
    /** Hash of the version that the user has agreed to replace. */
    readonly confirmedSha256: string | null | undefined;
  },
  shownAs: string,
): Promise<MyFileNode> {
  const { root, folderId, name, earlier, confirmedSha256, mayReplace, mayUseDuplicate } = target;
  const path = await localPathOf(myFiles, file, shownAs);
  const upload = (parentId: string | null, options: DirectUploadOptions) =>
    teamSpace.uploadFile(path, parentId, undefined, {
      ...options,
      followLinks: false,
      root,
      beforeCompletion: (id, sha256) =>
        target.onSending(id, { sha256, replaces: options.replace?.sha256 }),
    });
  const sendNew = (namePolicy?: 'new') =>
    upload(folderId, { name, ...(namePolicy && { namePolicy }) });
  const isUnusable = (outcome: DirectUploadResult) =>
    outcome.kind === 'skipped' && !(outcome.existing && mayUseDuplicate(outcome.existing));
  let result: DirectUploadResult;
  if (earlier?.kind === 'file' && confirmedSha256 && mayReplace) {
    const replace = { id: earlier.id, sha256: confirmedSha256 };
    result = await upload(earlier.parentId, { name: earlier.name, replace });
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
  const isKnownReason = copy.kind === 'offline' || copy.kind === 'signed-out';
  throw new Stop(isKnownReason ? copy.kind : 'material-unreadable', shownAs);
}
