import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { namesIn } from '../utils/disk/names-in.ts';
import { loadWorkspaceConfig } from './config.ts';

/**
 * The parts of a folder that act, or say what agents may do, as soon as it is a workspace. A cloned or unpacked one can
 * bring them along, and so run programs before its user has asked for anything.
 */
export function findActingParts(rootPath: string): string[] {
  const inEach = (folder: string, file: string) =>
    namesIn(join(rootPath, folder)).some((name) => existsSync(join(rootPath, folder, name, file)));
  return [
    loadWorkspaceConfig(rootPath)?.defaults && 'config.json',
    ...['automations.json', 'permissions.json'].filter((name) => existsSync(join(rootPath, name))),
    // Many projects have folders of these names.
    inEach('sources', 'config.json') && 'sources',
    inEach('sessions', 'session.jsonl') && 'sessions',
  ].filter((name) => typeof name === 'string');
}
