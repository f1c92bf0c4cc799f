import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import {
  fileForModel,
  findGuardedPlaces,
  getKeyFolder,
  getSettingsFolder,
  namesIn,
  SIGN_INS,
} from '@velto/session-tools-core/runtime/guarded-files';

/** A sign that means something in a pattern fits any. */
const literally = (path: string) => path.replace(/[^\p{L}\p{N}\\/:. _-]/gu, '?');
const withSlashes = (path: string) => path.replaceAll('\\', '/');

/** The program's way to write an absolute path, on Windows too. */
const toRule = (path: string) =>
  `Read(/${withSlashes(path).replace(/^([a-z]):/i, (_drive, letter: string) => `/${letter.toLowerCase()}`)})`;

function guardedPatterns(): string[] {
  const [keys, settings] = [getKeyFolder(), getSettingsFolder()].map(literally) as [string, string];
  return [
    ...['credentials.enc*', '*.tmp'].map((name) => join(keys, name)),
    ...SIGN_INS.map((name) => join(settings, name)),
    // Guarded files may lie elsewhere, behind links.
    ...findGuardedPlaces().map(literally),
  ];
}

/** A skill from elsewhere can be a link, which the program follows without asking its rules. */
export function findUnreadableSkills(): string[] {
  const skills = join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'skills');
  return namesIn(skills).filter((name) => !attempt(() => fileForModel(join(skills, name, 'SKILL.md')), ''));
}

/**
 * By these Claude's program itself keeps the user's keys and sign-ins from the model, whatever it makes of a path. They
 * hold in every mode, and no answer of ours to a call takes them back.
 */
export function guardedSettings() {
  const places = guardedPatterns();
  const ofPrograms = ['environ', 'mem'].map((name) => `/proc/**/${name}`);
  return {
    permissions: { deny: [...places, ...ofPrograms].map(toRule) },
    // The user's instructions can name files that go with them.
    claudeMdExcludes: places.map(withSlashes).flatMap((place) => [place, `${place}/**`]),
  };
}
