const EXTENSIONS: Readonly<Record<string, string[]>> = {
  typescript: ['ts'],
  // Languages of their own: as plain scripts their markup gets wrong colours.
  tsx: ['tsx'],
  jsx: ['jsx'],
  javascript: ['js'],
  json: ['json'],
  markdown: ['md'],
  python: ['py'],
  ruby: ['rb'],
  rust: ['rs'],
  go: ['go'],
  java: ['java'],
  kotlin: ['kt'],
  swift: ['swift'],
  css: ['css'],
  scss: ['scss'],
  less: ['less'],
  // What the window doesn't show, a click opens in a browser, with the page's scripts and all that it loads.
  html: ['html', 'htm', 'xhtml', 'xht', 'shtml'],
  xml: ['xml'],
  yaml: ['yaml', 'yml'],
  shell: ['sh', 'bash'],
  sql: ['sql'],
  graphql: ['graphql'],
  dockerfile: ['dockerfile'],
  toml: ['toml'],
  c: ['c', 'h'],
  cpp: ['cpp', 'hpp'],
};

export const LANGUAGE_MAP: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, extensions]) => extensions.map((name) => [name, language] as const)),
);

/** A file without an extension is looked up by its whole name. */
export function getLanguageFromPath(filePath: string, explicit?: string): string {
  const extension = filePath.split(/[./\\]/).at(-1) ?? '';
  return explicit || (LANGUAGE_MAP.get(extension.toLowerCase()) ?? 'plaintext');
}
