import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { normalizePath } from '../utils/paths.ts';
import { loadWorkspaceConfig } from './config.ts';
import { findMessagingFolder, isWorkspaceFile, placeOf, placesOf } from './places.ts';
import { getRecordsPath, listRecords } from './records.ts';

/** Files by which a workspace acts, or that say who may do what in it. */
export const ACTING_FILES = [
  'automations.json',
  'permissions.json',
  'triggers.json',
  // Older versions kept these here, and they are still taken over.
  'messaging/config.json',
  'messaging/bindings.json',
  // The icons of statuses are fetched from whatever address the file names.
  'statuses/config.json',
];

/** Their icons are fetched, too, and agents are told what these say. */
const ACTING_KINDS = ['source', 'skill', 'colleague', 'session', 'flow', 'task', 'canvas'] as const;

/**
 * The parts of a folder that act, or say what agents may do, once it is a workspace. A cloned or unpacked one can bring
 * them along, and so run programs before its user has asked for anything. What others keep under these names does not.
 */
export function findActingParts(rootPath: string): string[] {
  const hasMessaging = findMessagingFolder(rootPath) !== undefined;
  const files = ACTING_FILES.flatMap((name) => {
    if (isWorkspaceFile(name)) return placesOf(rootPath, name);
    return hasMessaging ? join(rootPath, name) : [];
  });
  const folders = ACTING_KINDS.filter((kind) => listRecords(rootPath, kind).length > 0);
  return [
    ...(loadWorkspaceConfig(rootPath)?.defaults ? [placeOf(rootPath, 'config.json')] : []),
    ...files.filter((path) => existsSync(path)),
    ...folders.map((kind) => getRecordsPath(rootPath, kind)),
  ].map((path) => normalizePath(relative(rootPath, path)));
}
