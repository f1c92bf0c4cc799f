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

export function isBrowserToolNameOrAlias(toolName: string): boolean {
  const name = toolName.trim();
  if (/(^|__)browser_tool$/i.test(name)) return true;
  return OLDER_NAMES.has(name.replace(/^(mcp__)?session__/, ''));
}
