/*
 * Checks that findCurrentBundle stops offering a bundle once its record or a source no longer
 * fits. Each case gets a fresh folder, which is disposed of when the test finishes.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';
import { BUNDLE_FOLDER, findCurrentBundle, versionOf } from './bundle.js';

test.each<[string, (source: string, record: string) => void]>([
  ['a source was edited', (source) => writeFileSync(source, 'something else')],
  ['a source is gone', (source) => rmSync(source)],
  ['its record is cut', (_source, record) => writeFileSync(record, '{"entry":')],
  ['it is that of another copy', (_source, record) => writeFileSync(record, '{"entry":"/other/a.mjs","sources":{}}')],
])('the bundle is not used when %s', (_name, change) => {
  const home = makeTestHome();
  onTestFinished(() => home.dispose());
  const [source, record] = [join(home.path, 'source.ts'), join(home.path, 'record.json')];
  // The bundle file need not exist, as only its path is compared.
  const entry = join(BUNDLE_FOLDER, 'launch.mjs');
  writeFileSync(source, 'code');
  writeFileSync(record, JSON.stringify({ entry, sources: { [source]: versionOf(source) } }));
  // Proves that the record was good at first, so the undefined below comes from the change.
  expect(findCurrentBundle(record)).toBe(entry);
  change(source, record);
  expect(findCurrentBundle(record)).toBeUndefined();
});
