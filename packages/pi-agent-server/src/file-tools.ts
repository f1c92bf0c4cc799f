import { constants, createReadStream, existsSync } from 'node:fs';
import { access, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, relative } from 'node:path';
import {
  createEditToolDefinition,
  createGrepToolDefinition,
  createReadToolDefinition,
  createWriteToolDefinition,
  defineTool,
  detectSupportedImageMimeTypeFromFile,
} from '@earendil-works/pi-coding-agent';
import { fileForModel, findGuardedPlaces, GUARDED_REFUSAL } from '@velto/session-tools-core/runtime/guarded-files';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';

/**
 * The library's own tools, which open no file with the user's keys. Only they know which one a path comes to: where it
 * leads to nothing, they try other spellings.
 */
export function createFileTools(cwd: string) {
  const open = { readFile: async (path: string) => readFile(fileForModel(path)) };
  const read = createReadToolDefinition(cwd, {
    operations: {
      ...open,
      access: async (path) => access(fileForModel(path), constants.R_OK),
      detectImageMimeType: async (path) => detectSupportedImageMimeTypeFromFile(fileForModel(path)),
      createReadStream: (path) => createReadStream(fileForModel(path)),
    },
  });
  const edit = createEditToolDefinition(cwd, {
    operations: {
      ...open,
      access: async (path) => access(fileForModel(path), constants.R_OK | constants.W_OK),
      writeFile: (path, content) => writeFile(path, content),
    },
  });
  const write = createWriteToolDefinition(cwd, {
    operations: {
      mkdir: async (folder) => void (await mkdir(folder, { recursive: true })),
      // A link in a cloned repository would cost the user all their keys.
      async writeFile(path, content) {
        fileForModel(existsSync(path) ? path : dirname(path));
        await writeFile(path, content);
      },
    },
  });
  return [defineTool(read), defineTool(edit), defineTool(write), createSearchTool(cwd)];
}

const IS_ABOVE_KEYS =
  "This folder holds the user's keys and sign-ins too. Search it without `glob`, or search the folders in it.";

function createSearchTool(cwd: string) {
  const search = createGrepToolDefinition(cwd);
  const execute: typeof search.execute = async (id, input, ...rest) => {
    // The host has made it absolute.
    const folder = fileForModel(input.path ?? cwd);
    const places = [...findGuardedPlaces(), '/proc'];
    if (places.some((place) => isWithin(place, folder))) throw new Error(GUARDED_REFUSAL);
    const guarded = places.filter((place) => isWithin(folder, place));
    if (guarded.length === 0) return search.execute(id, input, ...rest);
    // The library takes one pattern, and one that lets files in would win over all that keeps them out.
    if (input.glob) throw new Error(IS_ABOVE_KEYS);
    const names = guarded.map((place) => relative(folder, place).replace(/[^\p{L}\p{N}/._-]/gu, '?'));
    return search.execute(id, { ...input, glob: `!{${names.join(',')},/}` }, ...rest);
  };
  return defineTool({ ...search, execute });
}
