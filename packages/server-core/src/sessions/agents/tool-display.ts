/*
 * Finds the name, description and icon under which the chat shows a tool call.
 * resolveToolDisplayMeta sends the call to one of three look-ups: tools of servers, skills, or the
 * built-in tools with the programs that Bash runs. Undefined means that there is nothing better
 * than the raw name. Because this path is synchronous, prepareToolIcons makes thumbnails
 * beforehand, and iconOf starts a missing one in the background.
 */
import { isCanonicalBrowserToolName } from '@velto/session-tools-core/browser-tool-names';
import { SESSION_TOOL_DEFS } from '@velto/session-tools-core/tool-table';
import { join } from 'node:path';
import type { ToolDisplayMeta } from '@velto/core/index';
import { isPathSegment } from '@velto/core/path-segment';
import { inEnglish } from '@velto/shared/i18n/english';
import { encodeIconToDataUrl, encodeIconToDataUrlAsync } from '@velto/shared/icons/encode';
import { getToolIconsDir, resolveToolIcon, TOOL_ICONS_DIR_NAME } from '@velto/shared/icons/tool-icons';
import { getEmojiIcon } from '@velto/shared/icons/values';
import { loadAllSkills, loadSkillBySlug } from '@velto/shared/skills/storage';
import { loadSource, loadWorkspaceSources } from '@velto/shared/sources/storage';
import { getBundledAssetsDir } from '@velto/shared/utils/paths';
import { resizeIconBuffer } from '../../services/image.ts';
import { sessionLogger } from '../runtime-hooks.ts';

type Names = Readonly<Record<string, string>>;

const NATIVE_TOOLS: Names = {
  Read: 'Read',
  Write: 'Write',
  Edit: 'Edit',
  Bash: 'Terminal',
  Grep: 'Search',
  Glob: 'Find Files',
  Task: 'Agent',
  Agent: 'Agent',
  WebFetch: 'Fetch URL',
  WebSearch: 'Web Search',
  TodoWrite: 'Update Todos',
  NotebookEdit: 'Edit Notebook',
  KillShell: 'Kill Shell',
  TaskOutput: 'Task Output',
};

/** Files keep these; a window has the same texts in its user's language. */
const SESSION_TOOLS: Names = Object.fromEntries(
  SESSION_TOOL_DEFS.map(({ name }) => [name, inEnglish(`tool.session.${name}`)]),
);

/**
 * These servers are looked up by name here, before a source of the workspace with the same slug
 * gets its turn.
 */
const INTERNAL_SERVERS = new Map<string, Names>([
  ['session', SESSION_TOOLS],
  ['velto-agents-docs', { SearchVeltoAgents: 'Search Docs' }],
]);

const BROWSER_ICON = 'chrome.svg';

/**
 * How the chat names a tool call; stored with it, so that a reloaded session shows the same. Synchronous, or a tool's
 * result could overtake its start. Never throws.
 */
export function resolveToolDisplayMeta(
  toolName: string,
  input: Record<string, unknown>,
  workspaceRootPath: string,
): ToolDisplayMeta | undefined {
  try {
    if (toolName.startsWith('mcp__')) return serverTool(toolName, workspaceRootPath);
    if (toolName === 'Skill') return skillTool(input.skill, workspaceRootPath);
    if (isCanonicalBrowserToolName(toolName)) return native('Browser Tool', getBrowserToolIconDataUrl());
    // False for tools other than Bash, which then skip the search for a program and go straight to
    // the table of built-in names.
    const command = toolName === 'Bash' && input.command;
    const program = typeof command === 'string' && resolveToolIcon(command, getToolIconsDir());
    return program ? native(program.displayName, program.iconDataUrl) : native(nameIn(NATIVE_TOOLS, toolName));
  } catch (error) {
    sessionLogger().warn(`No display name for the tool ${toolName}:`, error);
    return undefined;
  }
}

/** Makes the thumbnails that the look-up cannot wait for. Never fails. */
export async function prepareToolIcons(workspaceRootPath: string): Promise<void> {
  try {
    const owners = [...loadWorkspaceSources(workspaceRootPath), ...loadAllSkills(workspaceRootPath)];
    // One after the other, so that a workspace with many icons doesn't resize them at the same
    // time. Owners without an icon pass through with an undefined path.
    for (const { iconPath } of owners) await makeThumbnail(iconPath);
  } catch (error) {
    sessionLogger().warn('The icons of sources and skills were not prepared:', error);
  }
}

const makeThumbnail = (iconPath?: string) => encodeIconToDataUrlAsync(iconPath, { resize: resizeIconBuffer });

/** A picture without a thumbnail is taken whole when it is small, and has one the next time. */
function iconOf(iconPath: string | undefined, icon: string | undefined): string | undefined {
  if (!iconPath) return getEmojiIcon(icon);
  // The callback starts the thumbnail without waiting and returns undefined, so this call gets no
  // resized picture from it.
  return encodeIconToDataUrl(iconPath, { resize: () => void makeThumbnail(iconPath) });
}

/**
 * Looks at own keys only: a tool called "constructor" would otherwise find what the object
 * inherits.
 */
const nameIn = (names: Names, tool: string) => (Object.hasOwn(names, tool) ? names[tool] : undefined);

function native(displayName: string | undefined, iconDataUrl?: string): ToolDisplayMeta | undefined {
  // Without a name there is no entry, even with an icon. The icon's key is left out when there is
  // none, not set to undefined.
  return displayName ? { displayName, category: 'native', ...(iconDataUrl && { iconDataUrl }) } : undefined;
}

function serverTool(toolName: string, rootPath: string): ToolDisplayMeta | undefined {
  // The tool's own name may contain the separator: "mcp__crm__list__all" gives the server "crm"
  // and the tool "list__all". "mcp__crm" leaves no rest and has no name.
  const [, server = '', ...rest] = toolName.split('__');
  if (!rest.length) return undefined;
  const tool = rest.join('__');
  const internalName = nameIn(INTERNAL_SERVERS.get(server) ?? {}, tool);
  if (internalName)
    return native(internalName, isCanonicalBrowserToolName(tool) ? getBrowserToolIconDataUrl() : undefined);
  // One bridge serves many API sources and names the source in the tool: "api_crm" on "api-bridge"
  // belongs to "crm". For other servers the server's name is the slug.
  const slug = server === 'api-bridge' && tool.startsWith('api_') ? tool.slice('api_'.length) : server;
  // The name comes from the tool call and is used to find a folder, so something like
  // "../sources/crm" must be turned down before loadSource sees it.
  const source = isPathSegment(slug) && loadSource(rootPath, slug);
  if (!source) return undefined;
  const { name, tagline, icon } = source.config;
  return { displayName: name, description: tagline, iconDataUrl: iconOf(source.iconPath, icon), category: 'source' };
}

/** The skill may be named after its plugin, as in "plugin:slug". */
function skillTool(named: unknown, rootPath: string): ToolDisplayMeta | undefined {
  // Without a colon lastIndexOf gives -1, and the slice from 0 keeps the whole name; "plugin:tidy"
  // is cut at 7 and gives "tidy". An input that is no string becomes the empty slug.
  const slug = typeof named === 'string' ? named.slice(named.lastIndexOf(':') + 1) : '';
  const skill = isPathSegment(slug) && loadSkillBySlug(rootPath, slug);
  if (!skill) return undefined;
  const { name, description, icon } = skill.metadata;
  return { displayName: name, description, iconDataUrl: iconOf(skill.iconPath, icon), category: 'skill' };
}

/** Null once it is known to be missing. */
let browserIcon: string | null | undefined;

function getBrowserToolIconDataUrl(): string | undefined {
  // Undefined means not looked for yet. Either outcome is kept for the life of the process, so an
  // icon that is added later shows after a restart.
  if (browserIcon === undefined) {
    // The order decides: the icon in the user's configuration wins over the bundled one, whose
    // folder may be missing.
    const folders = [getToolIconsDir(), getBundledAssetsDir(TOOL_ICONS_DIR_NAME)];
    const icons = folders.map((folder) => folder && encodeIconToDataUrl(join(folder, BROWSER_ICON)));
    browserIcon = icons.find(Boolean) ?? null;
  }
  return browserIcon ?? undefined;
}
