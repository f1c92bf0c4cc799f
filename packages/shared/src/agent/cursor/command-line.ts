import type { PermissionMode } from '../../permissions/mode-types.ts';

/** The program asks nobody; what it may do is settled when it starts. */
export function permissionFlags(mode: PermissionMode): string[] {
  if (mode === 'allow-all') return ['--trust', '--force', '--approve-mcps'];
  return mode === 'ask' ? ['--trust', '--auto-review'] : ['--trust', '--mode', 'plan'];
}

/** A message such as "--force" would be read as a flag. */
const promptArgs = (prompt: string) => ['-p', prompt.startsWith('-') ? ` ${prompt}` : prompt];

const modelArgs = (model: string | undefined) => (model && model !== 'auto' ? ['--model', model] : []);

interface ChatCommand {
  prompt: string;
  mode: PermissionMode;
  model?: string;
  workspace?: string;
  resumeSessionId?: string;
}

export const chatArgs = ({ prompt, mode, model, workspace, resumeSessionId }: ChatCommand): string[] => [
  ...promptArgs(prompt),
  '--output-format',
  'stream-json',
  '--stream-partial-output',
  ...permissionFlags(mode),
  ...modelArgs(model),
  ...(workspace ? ['--workspace', workspace] : []),
  ...(resumeSessionId ? ['--resume', resumeSessionId] : []),
];

export const queryArgs = (prompt: string, model: string): string[] => [
  ...promptArgs(prompt),
  '--output-format',
  'json',
  ...permissionFlags('safe'),
  ...modelArgs(model),
];
