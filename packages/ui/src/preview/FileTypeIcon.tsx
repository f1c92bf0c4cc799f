import { File, FileCode, FileSpreadsheet, FileText, Image, type LucideIcon } from 'lucide-react';
import { classifyFile, type FilePreviewType } from './classify-file.ts';

const ICONS: Record<FilePreviewType, LucideIcon> = {
  image: Image,
  pdf: FileText,
  spreadsheet: FileSpreadsheet,
  document: FileText,
  markdown: FileText,
  code: FileCode,
  json: FileCode,
  text: File,
};

export function FileTypeIcon({ fileName, className }: { fileName: string; className?: string }) {
  const Icon = ICONS[classifyFile(fileName).type ?? 'text'];
  return <Icon aria-hidden className={className} />;
}

/** "PDF" or "XLSX": by the name's ending, else by the media type, else by the kind of attachment. */
export function getFileTypeLabel(type: string, mimeType: string, name = ''): string {
  const ending = /\.(\w{1,8})$/.exec(name)?.[1] ?? /^(?!text\/plain)\w+\/(\w{1,8})$/.exec(mimeType)?.[1];
  return (ending ?? (type === 'text' ? 'txt' : '')).toUpperCase();
}
