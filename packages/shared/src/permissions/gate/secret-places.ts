import { homedir } from 'node:os';
import { findSecretPlaces } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { leadsTo, mayLeadTo } from '../approvals/found-files.ts';
import { lineNames, placesIn, type Folders } from '../approvals/named-files.ts';
import { findFarDrives } from './far-drives.ts';
import { realPlaces } from './mode-paths.ts';

/** What programs were started with: agents and servers get keys so. */
const ENVIRONMENTS = ['/proc/*/environ', '/proc/*/task/*/environ'];
/** A search goes through these to the same. */
const ABOVE_ENVIRONMENT = /^\/proc(?:\/\d+(?:\/task(?:\/\d+)?)?)?$/;

export const SECRETS_REFUSAL =
  "The user's keys and sign-ins cannot be read, nor what programs were started with, which holds keys too.";

/**
 * Whether a call that only reads is told of a file with the user's keys or sign-ins. What a command line finds without
 * being told of it is hidden where the line runs, see `read-only-shell.ts`.
 */
export function namesSecrets(
  toolName: string,
  { file_path, path, command }: Record<string, unknown>,
  { workingDirectory = homedir(), shellFolder = workingDirectory }: Partial<Folders> = {},
): boolean {
  const secrets = [...findSecretPlaces(), ...ENVIRONMENTS];
  const isFar = findFarDrives([workingDirectory, shellFolder, ...secrets]);
  const placesOf = (named: string) => realPlaces(named, isFar);
  const isSecret = (named: string) => placesOf(named).some((place) => secrets.some((secret) => leadsTo(place, secret)));
  const mayFind = (pattern: string) => placesOf(pattern).some((place) => mayLeadTo(place, secrets));
  if (toolName === 'Bash') return lineNames(String(command), { workingDirectory, shellFolder }, isSecret, mayFind);
  return [file_path, path]
    .filter((named) => typeof named === 'string')
    .flatMap((named) => placesIn([workingDirectory, shellFolder], named))
    .some((named) => isSecret(named) || placesOf(named).some((place) => ABOVE_ENVIRONMENT.test(place)));
}
