import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { skillMd } from '../../../tests/support/archives.ts';
import { folderWith } from '../../../tests/support/folder.ts';
import type { PageChannel } from '../../common/page-channel.ts';
import { createCurrentWorkspaceBridge, parseCurrentWorkspaceResult } from './page.ts';
import { registerCurrentWorkspaceIpcHandlers } from './page-requests.ts';
import { readCurrentWorkspace } from './view.ts';

const SKILLS = '.agents/skills';

test('shows the files that the agent reads, from the project down to the workspace', async (t) => {
  const project = folderWith(t, {
    '.git/HEAD': '',
    'AGENTS.md': 'Project',
    'docs/plans/AGENTS.md': 'Plans',
    [`${SKILLS}/weather/SKILL.md`]: skillMd('weather'),
    [`${SKILLS}/zebra.md`]: skillMd('Zebra', ''),
    [`${SKILLS}/plain.md`]: 'No frontmatter',
    [`${SKILLS}/notes.txt`]: '',
    'docs/plans/.agents/prompts/workspace.md': 'Be brief.',
    'docs/plans/.agents/prompts/customers/松原.md': '每周五开会',
  });
  mkdirSync(join(project, SKILLS, 'empty'));
  const view = await readCurrentWorkspace(join(project, 'docs/plans/'), () => {});

  assert.equal(view.projectRoot, project);
  const texts = view.agents.map(({ relative, text }) => [relative, text]);
  assert.deepEqual(texts, [
    ['AGENTS.md', 'Project'],
    ['docs/plans/AGENTS.md', 'Plans'],
  ]);
  assert.deepEqual(
    view.skills.map(({ entry, relative, name, problems }) => [
      entry,
      relative,
      name ?? problems?.map(({ code }) => code).join(),
    ]),
    [
      ['empty', `${SKILLS}/empty/SKILL.md`, 'missing-file'],
      ['plain.md', `${SKILLS}/plain.md`, 'missing-frontmatter'],
      ['weather', `${SKILLS}/weather/SKILL.md`, 'weather'],
      ['zebra.md', `${SKILLS}/zebra.md`, 'invalid-name,missing-description'],
    ],
  );
  assert.equal(view.prompt?.text, 'Be brief.');
  assert.deepEqual(
    view.customers.map(({ customer, text }) => [customer, text]),
    [['松原', '每周五开会']],
  );
});

test('reads no devices, and no more than it shows', { timeout: 20_000 }, async (t) => {
  const project = folderWith(t, { '.git': '', 'AGENTS.md': '字'.repeat(87_382) });
  mkdirSync(join(project, SKILLS), { recursive: true });
  for (const device of ['ptmx', 'zero', 'stdin']) {
    symlinkSync(`/dev/${device}`, join(project, SKILLS, `${device}.md`));
    mkdirSync(join(project, SKILLS, device));
    symlinkSync(`/dev/${device}`, join(project, SKILLS, device, 'SKILL.md'));
  }
  for (let count = 0; count < 201; count += 1) mkdirSync(join(project, SKILLS, `zz${count}`));
  const { agents, skills, skillsTruncated } = await readCurrentWorkspace(project, () => {});
  assert.deepEqual(
    agents.map(({ text, truncated }) => [text.length, truncated]),
    [[87_381, true]],
  );
  const unreadable = skills.filter(({ problems }) => problems?.[0]?.code === 'unreadable');
  assert.deepEqual(
    unreadable.map(({ entry }) => entry),
    ['ptmx', 'stdin', 'zero'],
  );
  assert.deepEqual([skills.length, skillsTruncated], [200, true]);
});

test('opens the folder of a file, but never starts a program', async (t) => {
  const project = folderWith(t, { '.git': '', 'AGENTS.md': '', 'secret.txt': '' });
  mkdirSync(join(project, SKILLS, 'plain'), { recursive: true });
  mkdirSync(join(project, 'Calculator.app'));
  symlinkSync(join(project, 'Calculator.app'), join(project, SKILLS, 'tool'));
  const skill = (name: string) => join(project, SKILLS, name, 'SKILL.md');

  const done: string[] = [];
  let problem = '';
  const record = (act: string) => async (path: string) => {
    done.push(`${act} ${path}`);
    return problem;
  };
  const handlers = new Map<string, (values: readonly unknown[], sender: never) => unknown>();
  registerCurrentWorkspaceIpcHandlers({
    requests: { handle: ({ channel }, handler) => void handlers.set(channel, handler) },
    platform: {
      presentedSystem: 'darwin',
      openPath: record('open'),
      revealPath: record('reveal'),
    },
    resolveWorkspace: async (id) => (id === 'w' ? project : null),
    log: () => {},
  });
  const { reveal } = createCurrentWorkspaceBridge({
    request: async ({ channel }, ...values) => handlers.get(channel)?.(values, {} as never),
  } as PageChannel);

  const agents = join(project, 'AGENTS.md');
  for (const [workspace, path, expected] of [
    ['w', agents, { ok: true }],
    ['w', skill('plain'), { ok: true }],
    ['w', skill('tool'), { ok: true }],
    ['w', join(project, 'secret.txt'), { ok: false, code: 'not-listed' }],
    ['w', `${project}/x/../AGENTS.md`, { ok: false, code: 'not-listed' }],
    ['other', agents, { ok: false, code: 'workspace-not-found' }],
    ['w\t', agents, { ok: false, code: 'invalid-request' }],
    ['w'.repeat(257), agents, { ok: false, code: 'invalid-request' }],
    ['w', 'a\0', { ok: false, code: 'invalid-request' }],
  ] as const) {
    assert.deepEqual(await reveal(workspace, path), expected, path);
  }
  const shown = [
    `reveal ${agents}`,
    `open ${join(project, SKILLS, 'plain')}`,
    `reveal ${join(project, 'Calculator.app')}`,
  ];
  assert.deepEqual(done, shown);

  problem = 'No file manager.';
  assert.deepEqual(await reveal('w', agents), { ok: false, code: 'unavailable' });
});

test('accepts a response only if all its entries are valid', () => {
  const file = { path: '/a', relative: 'a', text: '', truncated: false };
  const skill = { ...file, entry: 'a', root: 's', problems: [{ code: 'unreadable', detail: 1 }] };
  const value = {
    workspace: '/',
    projectRoot: '/',
    agents: [file],
    skills: [skill],
    skillsTruncated: false,
    promptDirectory: 'p',
    prompt: null,
    customers: [{ ...file, customer: 'c', more: 1 }],
  };
  assert.deepEqual(parseCurrentWorkspaceResult({ ok: true, value }), {
    ok: true,
    value: {
      ...value,
      skills: [{ ...skill, problems: [{ code: 'unreadable' }] }],
      customers: [{ ...file, customer: 'c' }],
    },
  });
  for (const change of [
    { agents: [file, { ...file, text: null }] },
    { skills: [{ ...skill, problems: [{ code: 'other' }] }] },
    { prompt: undefined },
    { skillsTruncated: 'no' },
  ]) {
    const result = parseCurrentWorkspaceResult({ ok: true, value: { ...value, ...change } });
    assert.deepEqual(result, { ok: false, code: 'unavailable' });
  }
});
