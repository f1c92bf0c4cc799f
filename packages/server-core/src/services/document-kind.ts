import { getExtension } from '@velto/shared/utils/content/file-types';

/** What each kind begins with. A name says little: files lose its ending on their way, or bear that of another kind. */
const BEGINNINGS = {
  archive: 'PK\x03\x04',
  compound: '\xd0\xcf\x11\xe0',
  pdf: '%PDF',
  richText: '{\\rtf',
} as const;

export type DocumentKind = keyof typeof BEGINNINGS;

const KINDS = Object.keys(BEGINNINGS) as DocumentKind[];

export function documentKindOf(bytes: Buffer): DocumentKind | undefined {
  const start = bytes.toString('latin1', 0, 64).trimStart();
  return KINDS.find((kind) => start.startsWith(BEGINNINGS[kind]));
}

/** Plain letters in which a model finds little: mails, and what programs call a document or a workbook. */
const CODED_TEXTS = new Set(['.eml', '.mht', '.mhtml', '.doc', '.docx', '.odt', '.xls', '.xlsx', '.ods']);

/** Whether it is worth the time to look for a text in it. */
export const mayBeDocument = (name: string, bytes: Buffer): boolean =>
  documentKindOf(bytes) !== undefined || CODED_TEXTS.has(getExtension(name));
