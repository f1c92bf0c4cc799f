/*
 * Turns a template of a source and the caller's data into an HTML file in the session's data
 * folder, and reports the absolute path. The slug and the template id come from the caller and
 * become parts of paths, so each must be a single path segment before it is used for a lookup.
 * Failed lookups and rendering errors give error results, while gaps in the data only add warnings
 * to a successful one.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { z } from 'zod';
import { errorResponse, errorText, successResponse, type ToolResult } from '../response.ts';
import { uniqueStamp } from '../runtime/script-run.ts';
import { getSourcePath, sourceExists } from '../source-helpers.ts';
import { getTemplatePath, loadTemplate, validateTemplateData, type TemplateDataWarning } from '../templates/loader.ts';
import { renderMustache } from '../templates/mustache.ts';
import type { SessionToolContext } from '../types.ts';

export const RenderTemplateSchema = z.object({
  source: z.string().describe('Slug of the source that the template belongs to'),
  template: z.string().describe('Id of the template'),
  data: z.record(z.string(), z.unknown()).describe('Values for the template'),
});

const warningLines = (warnings: TemplateDataWarning[]) => [
  '',
  'Warnings:',
  ...warnings.map(({ message }) => `  - ${message}`),
  'The template was rendered but may have blank sections. Consider re-rendering with the missing fields.',
];

/** Fills an HTML template of a source and writes it into the session's data folder. */
export async function handleRenderTemplate(
  { workspacePath, dataPath }: Pick<SessionToolContext, 'workspacePath' | 'dataPath'>,
  { source, template, data }: z.output<typeof RenderTemplateSchema>,
): Promise<ToolResult> {
  if (!dataPath) return errorResponse('render_template requires dataPath in context.');
  // The error text needs this path too, so it is built before the slug is checked; loadTemplate
  // gets it only afterwards.
  const sourcePath = getSourcePath(workspacePath, source);
  if (!isPathSegment(source) || !sourceExists(workspacePath, source)) {
    return errorResponse(`Source "${source}" not found at ${sourcePath}`);
  }
  // An id that is no single segment is answered like a missing template and never reaches
  // loadTemplate.
  const loaded = isPathSegment(template) ? loadTemplate(sourcePath, template) : undefined;
  if (!loaded) {
    const expected = getTemplatePath(sourcePath, template);
    return errorResponse(`Template "${template}" not found for source "${source}".\n\nExpected file: ${expected}`);
  }

  let html: string;
  try {
    html = renderMustache(loaded.content, data);
  } catch (error) {
    return errorResponse(`Error rendering template "${template}": ${errorText(error)}`);
  }
  const output = resolve(dataPath, `${source}-${template}-${uniqueStamp()}.html`);
  await mkdir(dataPath, { recursive: true });
  // With wx the write fails if the name is taken, so it replaces no earlier rendering and follows
  // no link of that name. It stands outside the try, so such a failure rejects the promise.
  await writeFile(output, html, { flag: 'wx' });

  const warnings = validateTemplateData(loaded.meta, data);
  const lines = [
    `Rendered template: ${loaded.meta.name || template}`,
    `Output: ${output}`,
    '',
    'Use this absolute path as the "src" value in your html-preview block.',
    ...(warnings.length ? warningLines(warnings) : []),
  ];
  return successResponse(lines.join('\n'));
}
