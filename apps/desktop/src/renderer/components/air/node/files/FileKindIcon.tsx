/*
 * Draws the icon for a file by its name's extension, with a general one for the rest.
 */
import { extensionOf } from '@velto/ui';

/**
 * Keyed by relative path, such as ./icons/pdf.svg, which the component has to rebuild exactly.
 */
const ICONS = import.meta.glob<string>('./icons/*.svg', { eager: true, query: '?no-inline', import: 'default' });

/**
 * Each key doubles as the name of an SVG in the icons folder.
 */
const EXTENSIONS = {
  spreadsheet: 'xlsx xls csv tsv numbers',
  document: 'doc docx rtf pages',
  pdf: 'pdf',
  markdown: 'md markdown',
  json: 'json',
  yaml: 'yaml yml',
  text: 'txt toml',
  xml: 'xml',
  archive: 'zip tar gz tgz 7z',
  video: 'mp4 mov webm',
  audio: 'mp3 wav',
  python: 'py',
  js: 'js mjs cjs',
  ts: 'ts',
  jsx: 'jsx',
  tsx: 'tsx',
  html: 'html htm',
  css: 'css',
  presentation: 'ppt pptx key',
  log: 'log',
  image: 'png jpg jpeg gif webp',
  svg: 'svg',
};
/**
 * Turned around for lookup: xlsx leads to spreadsheet, yml to yaml.
 */
const BY_EXT = new Map(Object.entries(EXTENSIONS).flatMap(([icon, list]) => list.split(' ').map((ext) => [ext, icon])));

/**
 * The dot is required, so a file called just "log" gets the general icon, not that of logs.
 */
const fileTypeIconName = (name: string): string => (name.includes('.') && BY_EXT.get(extensionOf(name))) || 'file';

/** In the colours that people know the type by. */
export function FileKindIcon({ name, className }: { name: string; className?: string }) {
  return <img src={ICONS[`./icons/${fileTypeIconName(name)}.svg`]} alt="" draggable={false} className={className} />;
}
