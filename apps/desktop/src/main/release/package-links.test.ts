import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { linkPackages } from './package-links.ts';

it('finds our packages again after the release was moved', () => {
  const place = mkdtempSync(join(tmpdir(), 'velto-release-'));
  onTestFinished(() => rmSync(place, { recursive: true }));
  const source = 'packages/core/index.ts';
  const [before, after] = [join(place, 'before'), join(place, 'after that')];
  mkdirSync(join(before, 'packages/core'), { recursive: true });
  writeFileSync(join(before, source), 'the source');
  linkPackages(before);
  renameSync(before, after);
  for (let start = 0; start < 2; start++) linkPackages(after);
  expect(readFileSync(join(after, 'node_modules/@velto/core/index.ts'), 'utf8')).toBe('the source');
  expect(readFileSync(join(after, source), 'utf8')).toBe('the source');
});
