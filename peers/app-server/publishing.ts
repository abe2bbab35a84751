import { buffer } from 'node:stream/consumers';
import { TextWriter, Uint8ArrayReader, ZipReader } from '@zip.js/zip.js';
import type { Routes, StandInResponse } from '../common/stand-in.ts';
import type { createMarket } from './market.ts';
import { membersOnly } from './server-module.ts';

const PUBLISH = 'POST /s/:slug/api/skills';

const SCENARIOS = {
  'skill-name-taken': {
    about: 'a colleague has published a skill with the same name',
    on: PUBLISH,
    response: { status: 400, body: { code: 'skill_name_taken' } },
  },
  'skill-name-taken-in-words': {
    about: 'the same, but without an error code, as older servers respond',
    on: PUBLISH,
    response: { status: 400, body: { error: '市场里已有同名技能' } },
  },
} as const;

/** Creates the routes by which members publish skills in their workspace's market. */
export function createPublishing({
  workspace,
}: Pick<ReturnType<typeof createMarket>, 'workspace'>) {
  /** The ids of the users who have published the skills, by skill id. */
  const publishers = new Map<string, string>();

  return {
    scenarios: SCENARIOS,
    routes: {
      [PUBLISH]: membersOnly(
        async ({ headers, content, parameters, user }): Promise<StandInResponse> => {
          const type = headers['content-type'] ?? '';
          const body = await buffer(content);
          const form = await new Response(body, { headers: { 'content-type': type } }).formData();
          const archive = form.get('package');
          if (!(archive instanceof File)) return { status: 400, body: { code: 'invalid' } };
          const market = workspace(parameters.slug ?? '');
          const name = archive.name.replace(/\.zip$/, '');
          const known = [...market.skills.values()].find((skill) => skill.name === name);
          if (known && publishers.get(known.id) !== user.id) {
            return { status: 400, body: { code: 'skill_name_taken' } };
          }
          const files = await unpack(await archive.bytes());
          const category = String(form.get('category'));
          const skill = market.offer({ ...known, name, category, files });
          publishers.set(skill.id, user.id);
          return { status: 201, body: { id: skill.id } };
        },
      ),
    } satisfies Routes,
  };
}

async function unpack(archive: Uint8Array): Promise<Readonly<Record<string, string>>> {
  const entries = await new ZipReader(new Uint8ArrayReader(archive)).getEntries();
  const files: Record<string, string> = {};
  for (const entry of entries) {
    if (!entry.directory) files[entry.filename] = await entry.getData(new TextWriter());
  }
  return files;
}
