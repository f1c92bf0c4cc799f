import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { loadWorkspaceConfig } from './config.ts';

/**
 * Files by which a workspace acts, or that say who may do what in it. Older builds kept there who may write to its
 * agents from a chat platform, and that is still taken over.
 */
export const ACTING_FILES = [
  'automations.json',
  'permissions.json',
  'triggers.json',
  'messaging/config.json',
  'messaging/bindings.json',
  // The icons of statuses are fetched from whatever address the file names.
  'statuses/config.json',
];

/** Folders of a workspace, with the file that each thing in them has. Many projects have folders of these names. */
const FOLDERS = {
  sources: 'config.json',
  // Their icons, too, and agents are told what these say.
  skills: 'SKILL.md',
  colleagues: 'colleague.json',
  sessions: 'session.jsonl',
  flows: 'flow.yaml',
  tasks: 'task.yaml',
  canvases: 'canvas.json',
};

/**
 * The parts of a folder that act, or say what agents may do, once it is a workspace. A cloned or unpacked one can bring
 * them along, and so run programs before its user has asked for anything.
 */
export function findActingParts(rootPath: string): string[] {
  const files = ACTING_FILES.filter((name) => existsSync(join(rootPath, name)));
  const folders = Object.entries(FOLDERS).filter(([folder, file]) => {
    const path = join(rootPath, folder);
    const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory();
    return isFolder && readdirSync(path).some((name) => existsSync(join(path, name, file)));
  });
  const hasDefaults = loadWorkspaceConfig(rootPath)?.defaults !== undefined;
  return [...(hasDefaults ? ['config.json'] : []), ...files, ...folders.map(([folder]) => folder)];
}
