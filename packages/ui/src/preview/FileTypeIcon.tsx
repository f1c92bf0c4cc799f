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
