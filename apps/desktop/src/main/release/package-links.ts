import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Links our packages among a release's libraries. Windows lets everybody make only junctions, which hold whole paths:
 * there they can't come with the release, and a folder that was moved needs them anew.
 */
export function linkPackages(release: string): void {
  const packages = join(release, 'packages');
  const links = join(release, 'node_modules', '@velto');
  mkdirSync(links, { recursive: true });
  for (const name of readdirSync(packages)) {
    const link = join(links, name);
    const target = join(packages, name);
    if (existsSync(link) && realpathSync(link) === realpathSync(target)) continue;
    if (lstatSync(link, { throwIfNoEntry: false })) unlinkSync(link);
    symlinkSync(target, link, 'junction');
  }
}
