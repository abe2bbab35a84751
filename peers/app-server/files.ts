import { delayed, disconnected, truncated, unavailable } from '../common/faults.ts';
import type { Routes, StandInRequest, StandInResponse } from '../common/stand-in.ts';
import { createFileSpace, errorResponse, type FileSpace } from './file-space.ts';
import { type MemberRequest, membersOnly, statePerKey } from './server-module.ts';

const SPACE = '/s/:slug/api/:space(my-files|team-space)';
const LIST = `GET ${SPACE}`;
const BEGIN = `POST ${SPACE}/uploads`;
const COMPLETE = `POST ${SPACE}/uploads/:id/complete`;
const UPDATE = `PATCH ${SPACE}/:id`;
const REMOVE = `DELETE ${SPACE}/:id`;
const CREATE_FOLDER = `POST ${SPACE}/folders`;

const SCENARIOS = {
  'listing-late': {
    about: 'a listing takes three seconds, and is outdated when it arrives',
    on: LIST,
    response: delayed(3000),
  },
  'listing-cut': { about: 'a listing is cut off in the middle', on: LIST, response: truncated },
  'read-only': {
    about: 'the listing does not allow writing',
    on: LIST,
    response: (real: StandInResponse): StandInResponse => ({
      ...real,
      body: { ...Object(real.body), canWrite: false },
    }),
  },
  'write-forbidden': {
    about: 'writing is forbidden, although the listing allows it',
    on: [BEGIN, COMPLETE, UPDATE, REMOVE, CREATE_FOLDER],
    response: { status: 403, body: { error: 'team_space_forbidden' } },
  },
  'quota-exceeded': {
    about: 'there is not enough storage for an upload',
    on: BEGIN,
    response: errorResponse('quota_exceeded', {
      usage: { usedBytes: 90, quotaBytes: 100, maxFileBytes: 100 },
    }),
  },
  'replace-conflict': {
    about: 'a colleague has changed the file meanwhile',
    on: BEGIN,
    response: errorResponse('replace_conflict'),
  },
  'choice-again': {
    about: 'the server asks about a name although the user has chosen the file to update',
    on: BEGIN,
    response: (real: StandInResponse, { body }: Pick<StandInRequest, 'body'>): StandInResponse => {
      const { replaceTargetId: id, replaceExpectedSha256: sha256, name } = body;
      const candidates = [{ id, name, sha256, state: 'active' }];
      return id === undefined ? real : errorResponse('upload_choice_required', { candidates });
    },
  },
  'choice-unsupported': {
    about: 'an older server never asks about a name',
    on: BEGIN,
    response: (real: StandInResponse): StandInResponse => ({
      ...real,
      body: { ...Object(real.body), uploadChoiceProtocol: undefined },
    }),
  },
  'completion-late': {
    about: 'an upload is complete, but the response takes 25 seconds',
    on: COMPLETE,
    response: delayed(25_000),
  },
  'completion-lost': {
    about: 'an upload is complete, but the response never arrives',
    on: COMPLETE,
    response: disconnected,
  },
  'completion-unavailable': {
    about: 'the server does not complete an upload',
    on: COMPLETE,
    response: unavailable,
  },
  'folder-lost': {
    about: 'a folder is created, but the response never arrives',
    on: CREATE_FOLDER,
    response: disconnected,
  },
  'upload-incomplete': {
    about: 'the content of an upload is not found',
    on: COMPLETE,
    response: errorResponse('upload_incomplete'),
  },
} as const;

/** Creates the cloud files of each user, and the shared ones of each workspace. */
export function createFiles(storageOrigin: string) {
  let addressLifetimeMs = 10 * 60_000;
  const space = statePerKey(() =>
    createFileSpace({ storageOrigin, addressLifetimeMs: () => addressLifetimeMs }),
  );
  const myFiles = (userId: string) => space(`my-files of ${userId}`);
  const teamSpace = (slug: string) => space(`team-space of ${slug}`);

  const inSpace = (
    handle: (files: FileSpace, request: FileRequest) => StandInResponse | Promise<StandInResponse>,
  ) =>
    membersOnly((request) => {
      const { space: name, slug = '', id = '' } = request.parameters;
      const files = name === 'my-files' ? myFiles(request.user.id) : teamSpace(slug);
      return handle(files, { ...request, id });
    });

  return {
    scenarios: SCENARIOS,
    routes: {
      [LIST]: inSpace((files, { parameters }) => ({
        body: { ...files.list(), ...(parameters.space === 'team-space' && { canWrite: true }) },
      })),
      [CREATE_FOLDER]: inSpace((files, { body }) => files.createFolder(body)),
      [UPDATE]: inSpace((files, { id, body }) => files.update(id, body)),
      [REMOVE]: inSpace((files, { id }) => files.remove(id)),
      [BEGIN]: inSpace((files, { body }) => files.beginUpload(body)),
      [COMPLETE]: inSpace((files, { id }) => files.completeUpload(id)),
      [`GET ${SPACE}/:id/download`]: inSpace((files, { id }) => files.download(id)),
    } satisfies Routes,
    myFiles,
    teamSpace,
    /** Adds files for a new user to look at. */
    async addExamples(): Promise<void> {
      for (const id of ['mei', 'jonas']) {
        const notes = 'Monday: call the harbour studio\n周三：准备季度报告\n';
        await myFiles(id).save('notes.txt', notes);
      }
      const team = teamSpace('juniper');
      const folder = team.addFolder('Handbook');
      await team.save(
        'Welcome.md',
        '# Welcome to Juniper Works\n\nGood to have you here.\n',
        folder.id,
      );
    },
    /** Sets how long new addresses in the object storage are valid. The default is ten minutes. */
    addressesLast(milliseconds: number): void {
      addressLifetimeMs = milliseconds;
    },
  };
}

interface FileRequest extends MemberRequest {
  readonly id: string;
}
