import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, parse } from 'node:path';
import type { ActiveSessionInfo, SlashCommandLists } from '@velto/shared/protocol/sessions';
import type { ManagedSession } from '../types.ts';

/** The sessions that work right now. */
export function activeSessionsInfo(sessions: Iterable<ManagedSession>): ActiveSessionInfo[] {
  return [...sessions]
    .filter(({ isProcessing }) => isProcessing)
    .map(({ id, workspace, name, stopRequested, triggeredBy, lastMessageAt }) => ({
      sessionId: id,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      title: name || undefined,
      status: stopRequested ? 'idle' : 'processing',
      triggeredBy: triggeredBy && {
        automationName: triggeredBy.automationName || 'Unknown',
        timestamp: triggeredBy.timestamp ?? 0,
        ...(triggeredBy.depth === undefined ? {} : { depth: triggeredBy.depth }),
      },
      createdAt: lastMessageAt,
    }));
}

function entriesOf(folder: string): { name: string; isFolder: boolean }[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() || entry.isSymbolicLink() }));
  } catch {
    return [];
  }
}

/** The folder and everything above it. */
function ancestry(folder: string): string[] {
  const { root } = parse(folder);
  const folders = [folder];
  for (let at = folder; at !== root && at !== dirname(at);) folders.push((at = dirname(at)));
  return folders;
}

function commandsIn(folders: (string | undefined)[]): SlashCommandLists {
  const places = new Set(folders.flatMap((folder) => (folder ? ancestry(folder) : [])).concat(homedir()));
  const slashCommands: string[] = [];
  const skills: string[] = [];
  for (const place of places) {
    for (const { name } of entriesOf(join(place, '.claude', 'commands'))) {
      if (name.endsWith('.md')) slashCommands.push(name.slice(0, -3));
    }
    for (const { name, isFolder } of entriesOf(join(place, '.claude', 'skills'))) if (isFolder) skills.push(name);
  }
  return { slashCommands, skills };
}

const unique = (names: string[]) => [...new Set(names)];

export function slashCommandsOf(session: ManagedSession | undefined): SlashCommandLists {
  if (!session) return { slashCommands: [], skills: [] };
  const found = commandsIn([session.sdkCwd, session.workingDirectory]);
  return {
    slashCommands: unique([...(session.agent?.getSdkSlashCommands?.() ?? []), ...found.slashCommands]),
    skills: unique([...(session.agent?.getSdkSkills?.() ?? []), ...found.skills]),
  };
}

export function workspaceSlashCommands(rootPath: string): SlashCommandLists {
  const { slashCommands, skills } = commandsIn([rootPath]);
  return { slashCommands: unique(slashCommands), skills: unique(skills) };
}
