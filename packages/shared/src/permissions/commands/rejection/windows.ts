const CMD_BUILTIN =
  /^(?:if\s+(?:not\s+)?exist|for\s+\/[a-z]|set\s+\w+=|(?:copy|move|ren|rename|del|erase|rd|rmdir|md|assoc|ftype)\s)\b/i;

export const looksLikeCmdBuiltin = (command: string): boolean => CMD_BUILTIN.test(command);

/** A shell reads a backslash as a quote, so `C:\new` would lose it; single-quoted text stays as it is. */
export function normalizeWindowsPathsForBashParser(command: string): string {
  const parts = /'[^']*(?:'|$)|"(?:\\[^"]|[^"\\])*(?:\\?"|\\?$)|[a-z]:\\[^\s|&;()<>]*|[^]/gi;
  return command.replace(parts, (part) => {
    if (part.startsWith('"')) return part.replace(/\\(["\\])/g, (_match, next) => (next === '"' ? '/"' : '//'));
    return part.startsWith("'") || part.length === 1 ? part : part.replaceAll('\\', '/');
  });
}
