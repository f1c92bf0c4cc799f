/** The project that a session is bound to, as it was when its prompt was built. */
export interface ProjectPromptContext {
  name: string;
  description?: string;
  details?: string;
  assetsPath: string;
  assets: { filename: string; mimeType: string; sizeBytes: number }[];
  /**
   * Named in the prompt even while there is no content, so that the agent knows where to record
   * the first entry.
   */
  memoryPath: string;
  memoryContent?: string;
}

/**
 * These are matched as beginnings, so "project_assets" covers "project_assets_path" too. A new tag
 * of the block that begins otherwise has to be added here.
 */
const PROJECT_BLOCK_TAGS = ['project_context', 'project_memory', 'project_assets'];
/** Also the longer names that begin so, such as the paths' own tags. */
const BLOCK_TAG = new RegExp(`<(?=\\s*/?\\s*(?:${PROJECT_BLOCK_TAGS.join('|')}))`, 'gi');

/** The user's text can neither open nor close a tag of the block. */
const sanitizeProjectBodyText = (text: string) => text.replace(BLOCK_TAG, '&lt;');
/**
 * Line breaks become spaces first, since each file has one line in the list: "a", a line break and
 * "b.txt" give "a b.txt".
 */
const sanitizeProjectFilename = (name: string) => sanitizeProjectBodyText(name.replace(/\s+/g, ' '));

/**
 * The ampersand has to go first: later it would also hit the entities just written and turn "&lt;"
 * into "&amp;lt;".
 */
const escapeAttribute = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

function formatSize(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB'];
  // Zero is kept away from the logarithm, which would give minus infinity, and sizes beyond the
  // last unit stay in GB. 1536 bytes give power 1 and "1.5 KB"; 1048575 bytes are still below
  // power 2 and round to "1024.0 KB".
  const power = bytes > 0 ? Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1) : 0;
  return `${(bytes / 1024 ** power).toFixed(power === 0 ? 0 : 1)} ${units[power]}`;
}

const ASSET_RULES = [
  '<project_assets> lists reference files that the user provided.',
  'Read one by its absolute path (the assets path and the file name) when it is relevant to the task.',
  'You need not read them all.',
];

const MEMORY_RULES = [
  '<project_memory> is authoritative knowledge gathered over time: treat it as established context.',
  'Whenever you learn something durable (a decision, a gotcha, a convention or a preference of the user for this project),',
  'record it in MEMORY.md at the memory path with Write or Edit.',
  'Be concise, put the newest and most important first, and keep the file under about 5000 tokens.',
];

/**
 * Free text passes through the sanitizer and the name through the attribute's escaping; a new
 * field needs one of the two as well.
 */
export function formatProjectContextForPrompt(project: ProjectPromptContext): string {
  const { name, assetsPath, assets, memoryPath } = project;
  // The empty second element becomes a blank line after the text in the join. Missing or blank
  // text yields no element, hence no stray line.
  const paragraph = (text = '') => (text.trim() ? [sanitizeProjectBodyText(text.trim()), ''] : []);
  const memory = project.memoryContent?.trim();
  const assetLines = assets.map(
    ({ filename, mimeType, sizeBytes }) =>
      `- ${sanitizeProjectFilename(filename)} (${sanitizeProjectBodyText(mimeType)}, ${formatSize(sizeBytes)})`,
  );
  // The empty strings at both ends put the block on lines of its own, because the caller joins its
  // parts without a separator. The rules for assets appear only together with a list, those for
  // memory every time.
  return [
    '',
    `<project_context project="${escapeAttribute(name)}">`,
    ...paragraph(project.description),
    ...paragraph(project.details),
    `<project_assets_path>${sanitizeProjectBodyText(assetsPath)}</project_assets_path>`,
    ...(assets.length > 0 ? ['<project_assets>', ...assetLines, '</project_assets>'] : []),
    `<project_memory_path>${sanitizeProjectBodyText(memoryPath)}</project_memory_path>`,
    ...(memory ? ['<project_memory>', sanitizeProjectBodyText(memory), '</project_memory>'] : []),
    '',
    'The user has bound this session to the project above.',
    ...(assets.length > 0 ? ASSET_RULES : []),
    ...MEMORY_RULES,
    '</project_context>',
    '',
  ].join('\n');
}
