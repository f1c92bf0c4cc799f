/*
 * Reads a source's HTML template and the tags in its leading comment, which name the fields that
 * its data must have. loadTemplate joins path, text and tags; validateTemplateData then takes
 * those tags and reports gaps as warnings without throwing.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileForModel } from '../runtime/guarded-files.ts';

export interface TemplateMeta {
  id: string;
  name: string;
  description: string;
  required: string[];
  optional: string[];
}

export interface LoadedTemplate {
  meta: TemplateMeta;
  /** With its header. */
  content: string;
  filePath: string;
}

export interface TemplateDataWarning {
  field: string;
  message: string;
}

/**
 * Empty items vanish, so "a, ,b" gives a and b, and a missing tag gives an empty list.
 */
const splitList = (list = '') =>
  list
    .split(',')
    .map((item) => item.trim())
    .filter(Boolean);

/** The tags of the comment that a template begins with. */
export function parseTemplateHeader(content: string): TemplateMeta | undefined {
  const comment = /^\s*<!--([^]*?)-->/.exec(content)?.[1] ?? '';
  // The dot stops at a line break, so a value ends with its line. A missing tag ends the whole
  // chain as undefined.
  const tag = (word: string) => new RegExp(`@${word}\\s+(.+)`).exec(comment)?.[1]!.trim();
  const id = tag('template');
  if (!id) return undefined;
  return {
    id,
    name: tag('name') ?? id,
    description: tag('description') ?? '',
    required: splitList(tag('required')),
    optional: splitList(tag('optional')),
  };
}

export const getTemplatePath = (sourcePath: string, templateId: string): string =>
  join(sourcePath, 'templates', `${templateId}.html`);

export function loadTemplate(sourcePath: string, templateId: string): LoadedTemplate | undefined {
  const filePath = getTemplatePath(sourcePath, templateId);
  try {
    const content = readFileSync(fileForModel(filePath), 'utf8');
    const plain = { id: templateId, name: templateId, description: '', required: [], optional: [] };
    return { meta: parseTemplateHeader(content) ?? plain, content, filePath };
  } catch {
    return undefined;
  }
}

/**
 * Empty strings, 0 and false count as given. Own members only, so a field called "constructor"
 * isn't found on the prototype.
 */
export const validateTemplateData = (meta: TemplateMeta, data: Record<string, unknown>): TemplateDataWarning[] =>
  meta.required
    .filter((field) => !Object.hasOwn(data, field) || data[field] === null || data[field] === undefined)
    .map((field) => ({ field, message: `Missing required field: "${field}"` }));
