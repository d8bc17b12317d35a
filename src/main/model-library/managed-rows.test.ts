/*
 * Runs ensureManagedModel over a test profile, first without a library and then with one that the
 * user has edited.
 */
import { expect, test } from 'vitest';
import { useTestProfile } from '../models/profile.fixture.ts';
import { DEFAULT_MODELS, ensureManagedModel, readModels } from './index.ts';

const home = useTestProfile();

test("shipped models come back beside the user's, and keep what the user said of them", () => {
  const [first, second, third] = DEFAULT_MODELS;
  ensureManagedModel('');
  expect(readModels()).toEqual([]);

  // The empty apiMode makes the first row the user's own, so the first shipped model counts as
  // missing and goes in front.
  home.write('models.json', [
    { ...first, id: 'own', apiMode: '' },
    { ...second, id: 'kept', supportsVision: true },
  ]);
  ensureManagedModel('https://relay.example/v1/');
  const managedEndpoint = 'https://relay.example/v1';
  expect(readModels()).toMatchObject([
    { ...first, managedEndpoint },
    { id: 'own' },
    { id: 'kept', supportsVision: true, managedEndpoint },
    { ...third, managedEndpoint },
  ]);
});
