import type { Bilingual } from '../../../src/common/language.ts';
import type { createWorkspaceAssistantsBridge } from '../../../src/skills/assistants/page.ts';
import type { createSkillMarketBridge } from '../../../src/skills/market/page.ts';
import type { createAssistantMaterialsBridge } from '../../../src/skills/materials/page.ts';
import { agent } from './agent.ts';
import { type AssistantUploadBridge, uploadAssistant } from './assistant-upload.ts';
import { createForm } from './form.ts';
import { createGroup } from './group.ts';
import { createNotice } from './notice.ts';
import type { Material, PersonalAssistant, SharedAssistant } from './protocol.ts';
import { createMainRows, type Row } from './rows.ts';
import type { Section } from './sections.ts';
import { createTextElement } from './texts.ts';

declare global {
  var ravkWorkspaceAssistants: WorkspaceAssistants | undefined;
  var ravkAssistantMaterials: AssistantMaterials | undefined;
  var ravkSkillMarket: SkillMarket | undefined;
}

type SkillMarket = ReturnType<typeof createSkillMarketBridge>;

type WorkspaceAssistants = ReturnType<typeof createWorkspaceAssistantsBridge>;
type AssistantMaterials = ReturnType<typeof createAssistantMaterialsBridge>;

const TEXTS = {
  title: { zh: '助手', en: 'Assistants' },
  about: {
    zh: '助手懂得一项工作：它有自己的说明、技能和资料。',
    en: 'An assistant knows one job: it has instructions, skills and materials of its own.',
  },
  shared: { zh: '工作区的助手', en: 'From your workspace' },
  noneShared: { zh: '工作区里还没有助手。', en: 'Your workspace has no assistants yet.' },
  noneOwn: {
    zh: '你还没有自己的助手，可以在下面新建。',
    en: 'You have no assistants yet. Make one below.',
  },
  use: { zh: '使用', en: 'Use' },
  incomplete: {
    zh: '助手需要的一些技能没有安装成功，请重试。',
    en: 'Some skills of this assistant could not be installed. Try again.',
  },
  copy: { zh: '复制到我的助手', en: 'Copy to your assistants' },
  own: { zh: '我的助手', en: 'Your assistants' },
  uploaded: { zh: '已在工作区', en: 'In your workspace' },
  upload: { zh: '上传到工作区', en: 'Upload to your workspace' },
  name: { zh: '名称', en: 'Name' },
  instructions: { zh: '说明', en: 'Instructions' },
  make: { zh: '新建助手', en: 'Make an assistant' },
  addFiles: { zh: '添加文件', en: 'Add files' },
  addFolders: { zh: '添加文件夹', en: 'Add folders' },
  remove: { zh: '删除', en: 'Delete' },
  tooMany: { zh: '一次最多选择 100 个。', en: 'Choose at most 100 at a time.' },
} as const satisfies Record<string, Bilingual>;

/** The workspace's assistants, and those that the user has made. */
export const assistants: Section = {
  name: 'assistants',
  title: TEXTS.title,
  icon: 'M10 3v2M5 7a2 2 0 0 1 2-2h6a2 2 0 0 1 2 2v5a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2zM8 9v1M12 9v1M7 17h6',
  open() {
    const { ravkWorkspaceAssistants: workspace, ravkAssistantMaterials: materials } = globalThis;
    const { ravkSkillMarket: market, ravkAssistantUpload: upload } = globalThis;
    if (!workspace || !materials || !market || !upload) return undefined;
    return open({ workspace, materials, market, upload });
  },
};

interface App {
  readonly workspace: WorkspaceAssistants;
  readonly materials: AssistantMaterials;
  readonly market: SkillMarket;
  readonly upload: AssistantUploadBridge;
}

function open({ workspace, materials, market, upload }: App): readonly Node[] {
  const shared = createMainRows(TEXTS.noneShared);
  const own = createMainRows(TEXTS.noneOwn);
  const { notice, showNotice, run: request } = createNotice();

  /** Runs the action, and then refreshes the lists. Returns false if one of them failed. */
  async function run(act: () => Promise<unknown>): Promise<boolean> {
    const lists = await request(
      act().then(() => Promise.all([agent.assistants(), upload.uploaded()])),
    );
    if (!lists) {
      for (const list of [shared, own]) list.fail();
      return false;
    }
    const [all, { ids }] = lists;
    shared.show(all.shared.map(toSharedRow));
    own.show(all.personal.map((assistant) => toOwnRow(assistant, ids.includes(assistant.id))));
    return true;
  }

  const toSharedRow = (assistant: SharedAssistant): Row => ({
    id: assistant.id,
    title: assistant.name,
    about: assistant.description,
    actions: [
      { text: TEXTS.use, act: () => run(() => start(assistant)) },
      { text: TEXTS.copy, act: () => run(() => copy(assistant)) },
    ],
  });

  /**
   * Installs the skills that the assistant needs. Returns false, and tells the user, if one is
   * missing.
   */
  async function installSkills({ id }: SharedAssistant): Promise<boolean> {
    const result = await market.ensureWorkspaceSkills(id);
    const isReady =
      result.kind === 'ok' && result.value.skills.every(({ outcome }) => outcome !== 'failed');
    if (!isReady) showNotice(TEXTS.incomplete);
    return isReady;
  }

  async function start(assistant: SharedAssistant): Promise<void> {
    if (await installSkills(assistant)) openConversation(assistant);
  }

  /** An upload of the copy later updates the original. */
  async function copy(original: SharedAssistant): Promise<void> {
    await installSkills(original);
    const { id, ...fields } = original;
    const { name, description, instructions, connectorIds, skillNames, materials: used } = fields;
    const made = { name, description, instructions, connectorIds, skillNames, materials: used };
    const { id: copyId } = await agent.saveAssistant(made);
    await upload.copied({ copyId, workspaceAssistantId: id });
  }

  const toOwnRow = (assistant: PersonalAssistant, isUploaded: boolean): Row => ({
    id: assistant.id,
    title: assistant.name,
    state: isUploaded ? TEXTS.uploaded : undefined,
    about: [assistant.instructions, ...assistant.materials.map(({ ref }) => ref)].join(' · '),
    actions: [
      { text: TEXTS.use, act: () => openConversation(assistant) },
      { text: TEXTS.upload, act: () => run(() => uploadAssistant(upload, assistant.id)) },
      { text: TEXTS.addFiles, act: () => run(() => addMaterials(assistant, 'file')) },
      { text: TEXTS.addFolders, act: () => run(() => addMaterials(assistant, 'folder')) },
      { text: TEXTS.remove, act: () => run(() => agent.removeAssistant(assistant.id)) },
    ],
  });

  async function addMaterials(assistant: PersonalAssistant, kind: Material['kind']) {
    const { picked, errorCode } = await materials.pick(kind);
    if (errorCode) return showNotice(TEXTS.tooMany);
    const added = picked.map(({ path, ...material }) => ({
      ...material,
      source: 'local' as const,
      ref: path,
      purpose: '供参考',
    }));
    const refs = new Set(added.map(({ ref }) => ref));
    const others = assistant.materials.filter(({ ref }) => !refs.has(ref));
    await agent.saveAssistant({ id: assistant.id, materials: [...others, ...added] });
  }

  const refresh = () => run(async () => {});
  workspace.onChanged(refresh);
  void refresh();
  return [
    createTextElement('p', TEXTS.about, { className: 'quiet' }),
    notice,
    createGroup(TEXTS.shared, [], shared.element),
    createGroup(
      TEXTS.own,
      [],
      own.element,
      createForm({ name: TEXTS.name, instructions: TEXTS.instructions }, TEXTS.make, (values) =>
        run(() => agent.saveAssistant(values)),
      ),
    ),
  ];
}

function openConversation({ id }: SharedAssistant): void {
  location.hash = `/new/${id}`;
}
