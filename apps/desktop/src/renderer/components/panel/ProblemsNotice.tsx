/*
 * Alert box that lists configuration problems, each with its file, and takes up no room when there
 * are none.
 */
import type { ValidationIssue } from '@velto/shared/config/validation-result';
import { ForeignText } from '@velto/ui';
import { TriangleAlert } from 'lucide-react';

export interface ProblemsNoticeProps {
  title: string;
  problems: readonly Pick<ValidationIssue, 'file' | 'path' | 'message'>[];
}

/** Above a list whose files have errors. */
export function ProblemsNotice({ title, problems }: ProblemsNoticeProps) {
  if (problems.length === 0) return null;
  // A problem with the path "a.b" and the message "Required" reads "a.b: Required"; without a path
  // the message stands alone. Rows are keyed by index, as two problems may have the same file,
  // path and message.
  return (
    <section
      role="alert"
      className="bg-destructive/6 m-2 max-h-44 shrink-0 overflow-y-auto rounded-md px-3 py-2 text-sm"
    >
      <h3 className="text-destructive-ink flex items-center gap-1.5 font-medium">
        <TriangleAlert className="size-3.5 shrink-0" />
        {title}
      </h3>
      {problems.map(({ file, path, message }, index) => (
        <p key={index} className="mt-1.5 [overflow-wrap:anywhere]">
          <ForeignText className="block font-medium">{file}</ForeignText>
          <ForeignText className="text-muted">{path ? `${path}: ${message}` : message}</ForeignText>
        </p>
      ))}
    </section>
  );
}
