import assert from 'node:assert/strict';
import { test } from 'node:test';
import { folderWith } from '../../../../tests/support/folder.ts';
import { passwordStoreFor } from './password-store.ts';

test('keeps the keyring of a profile when the user changes the desktop', (t) => {
  const gnome = { XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' };
  const plasma = { XDG_CURRENT_DESKTOP: 'KDE', KDE_SESSION_VERSION: '6' };
  const used = { 'Local State': '{}' };
  const cases = [
    [{}, gnome, 'gnome-libsecret'],
    [{}, plasma, 'gnome-libsecret'],
    [used, gnome, 'gnome-libsecret'],
    [used, plasma, 'kwallet6'],
    [used, { XDG_CURRENT_DESKTOP: 'KDE' }, 'kwallet'],
  ] as const;
  for (const [files, desktop, expected] of cases) {
    const profile = folderWith(t, files);
    assert.equal(passwordStoreFor(profile, desktop), expected);
    for (const next of [gnome, plasma]) assert.equal(passwordStoreFor(profile, next), expected);
  }
});
