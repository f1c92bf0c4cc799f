/** Names of single actions that older versions offered as tools of their own; stored conversations still hold them. */
const OLDER_NAMES: ReadonlySet<string> = new Set(
  [
    'open navigate snapshot click click_at fill select screenshot screenshot_region console window_resize',
    'network wait key downloads scroll back forward evaluate',
  ]
    .join(' ')
    .split(' ')
    .map((action) => `browser_${action}`),
);

export const isCanonicalBrowserToolName = (toolName: string): boolean => /(^|__)browser_tool$/i.test(toolName.trim());

export function isBrowserToolNameOrAlias(toolName: string): boolean {
  return isCanonicalBrowserToolName(toolName) || OLDER_NAMES.has(toolName.trim().replace(/^(mcp__)?session__/, ''));
}
