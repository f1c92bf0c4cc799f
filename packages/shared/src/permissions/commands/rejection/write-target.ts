/**
 * Finds the file that a shell or PowerShell line would write, and words a hint for a path that
 * misses the session's folders. extractBashWriteTarget tries RULES in order and returns the first
 * usable capture; getPathHint goes through its checks in order and returns the first hint that
 * applies. Both judge by text alone and never look at the disk.
 */
type Rule = { pattern: RegExp; isRedirect?: boolean };

/** Only for messages: quotes fool this search, so nothing is ever allowed because of what it finds. */
const RULES: readonly Rule[] = [
  { pattern: />\s*\\?"([^"]+)"/, isRedirect: true },
  { pattern: /(?:\/bin\/)?(?:zsh|bash|sh)\s+(?:-\w+\s+)*['"].*?>\s*([^\s'"\\]+)/, isRedirect: true },
  { pattern: /(?:^|[^=<>])>{1,2}\s*([^\s;|&'">=][^\s;|&'">]*)/, isRedirect: true },
  { pattern: /Out-File\s+-(?:FilePath|Path)\s+["']([^"']+)["']/i },
  { pattern: /^(?![^]*Out-File\s+-\w)[^]*?Out-File\s+["']([^"']+)["']/i },
  { pattern: /(?:Set|Add)-Content\s+-Path\s+["']([^"']+)["']/i },
  { pattern: /(?:Set|Add)-Content\s+-Path\s+\\"([^"\\]+)\\"/i },
  { pattern: /Out-File\s+-(?:FilePath|Path)\s+\\"([^"\\]+)\\"/i },
];

export function extractBashWriteTarget(command: string): string | undefined {
  for (const { pattern, isRedirect } of RULES) {
    const target = pattern.exec(command)?.[1];
    // Output sent to /dev/null makes no file, so the search goes on with the next rule instead of
    // ending here.
    if (target && !(isRedirect && target === '/dev/null')) return target;
  }
  return undefined;
}

const SESSION_ID = /sessions\/([^/]+)/;

/** Tells an agent that aimed near its folders what it got wrong. */
export function getPathHint(targetPath: string, plansFolderPath: string): string | undefined {
  const target = targetPath.replaceAll('\\', '/').toLowerCase();
  const plans = plansFolderPath.replaceAll('\\', '/');
  if (target.includes('/sessions/') && !target.includes('/plans/') && !target.includes('/data/')) {
    return 'Hint: Write to the /plans/ or /data/ subfolder, not the session folder directly.';
  }
  // The target is in lower case already, while the plans path keeps its own so that the message
  // can show the ID as it is written.
  const [aimed, own] = [SESSION_ID.exec(target)?.[1], /sessions\/([^/]+)/i.exec(plans)?.[1]];
  if (aimed && own && aimed !== own.toLowerCase()) {
    return `Hint: Wrong session ID. Current session is "${own}".`;
  }
  if (target.includes('/.velto/workspaces/') && !target.includes('/sessions/')) {
    return 'Hint: Write to the session plans or data folder, not the workspace root.';
  }
  if (!target.includes('/.velto/')) {
    return 'Hint: Files must be written to the session plans or data folder. Use plansFolderPath or dataFolderPath from <session_state>.';
  }
  return undefined;
}
