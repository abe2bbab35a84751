import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isRepositoryFile } from './file-names.ts';

test('recognizes the files of repositories as any disk would find them', () => {
  const inRepositories = [
    '.git',
    '.git/config',
    'a/.GIT. /hooks/b',
    'a/.git::$INDEX_ALLOCATION/config',
    'a/.g\u200cit/config',
    'a/GIT~1/config',
    'a/.hg/hgrc',
    'a/HG~1/hgrc',
    'bare/HEAD',
    'bare/head.',
  ];
  const ordinary = [
    '.gitignore',
    '.github/CODEOWNERS',
    'a/.gitkeep',
    'my.git/readme.md',
    'git~1.txt',
    'Headlines.docx',
    'head/a.txt',
    'head.txt',
    'overhead',
    'HEAD OFFICE',
  ];
  assert.deepEqual([...inRepositories, ...ordinary].filter(isRepositoryFile), inRepositories);
});
