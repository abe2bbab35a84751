import { createHmac, randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AssistantInUse, Assistants, Material, PersonalAssistant } from './page/protocol.ts';

export type AssistantStore = ReturnType<typeof openAssistants>;

/** Keeps the user's own assistants in the folder, and reads the shared ones from the app's list. */
export function openAssistants(
  folder: string,
  environment: Readonly<Record<string, string | undefined>>,
) {
  const { RAVK_DESKTOP_MATERIALS_SECRET: secret = '', RAVK_DESKTOP_USER_DATA: appData = '' } =
    environment;
  mkdirSync(folder, { recursive: true });

  const fileOf = (id: unknown) =>
    /^[\w-]+$/.test(String(id)) ? join(folder, `${id}.json`) : undefined;
  const find = (id: unknown): PersonalAssistant | undefined => read(fileOf(id));

  /** Returns true unless a local path lacks the proof that the user has picked it in the app. */
  function isProven({ source, kind, ref, proof }: Material): boolean {
    const expected = createHmac('sha256', secret).update(`${kind}\n${ref}`).digest('hex');
    return source !== 'local' || proof === expected;
  }

  const list = (): Assistants => ({
    shared: read(join(appData, 'workspace-assistants.json'))?.assistants ?? [],
    personal: readdirSync(folder)
      .map((name) => find(name.replace(/\.json$/, '')))
      .filter((assistant) => assistant !== undefined),
  });

  return {
    find,
    list,
    /** Returns what a new conversation with the assistant needs. */
    use(id: unknown): AssistantInUse | undefined {
      const { shared, personal } = list();
      const assistant = [...shared, ...personal].find((each) => each.id === id);
      return assistant && { name: assistant.name, instructions: assistant.instructions };
    },

    /** Returns undefined, and saves nothing, if the user has not picked one of the paths. */
    save(fields: Partial<PersonalAssistant>): PersonalAssistant | undefined {
      const known = find(fields.id);
      const assistant: PersonalAssistant = {
        id: randomUUID(),
        name: '',
        description: '',
        instructions: '',
        connectorIds: [],
        skillNames: [],
        materials: [],
        ...known,
        ...fields,
        source: 'personal',
      };
      const keeps = (material: Material) =>
        known?.materials.some(({ ref }) => ref === material.ref) || isProven(material);
      const file = fileOf(assistant.id);
      if (!file || !assistant.materials.every(keeps)) return undefined;
      writeFileSync(file, JSON.stringify(assistant));
      return assistant;
    },

    remove(id: unknown) {
      const file = fileOf(id);
      if (file) rmSync(file, { force: true });
      return {};
    },
  };
}

/** Needs no parser: only this stand-in and the app write these files. */
function read(path = '') {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}
