import { ShieldQuestion } from 'lucide-react';
import type { ReactNode } from 'react';

interface RequestCardProps {
  title: string;
  /** An anchor for the guided tutorial. */
  tutorialAnchor?: string;
  children: ReactNode;
  command?: string;
  /** Stands in place of the command. */
  preview?: ReactNode;
  /** Never scrolls away. */
  actions: ReactNode;
}

/** The frame of a request that needs the user's consent. */
export function RequestCard({ title, tutorialAnchor, children, command, preview, actions }: RequestCardProps) {
  return (
    <section aria-label={title} data-tutorial={tutorialAnchor} className="bg-info/6 flex min-h-0 flex-col">
      <div className="min-h-0 flex-1 overflow-y-auto pt-3.5 pr-1.5 pl-4 [scrollbar-gutter:stable]">
        <h2 className="text-info-ink flex items-center gap-2 font-semibold">
          <ShieldQuestion className="size-4" strokeWidth={2} />
          {title}
        </h2>
        <div className="mt-1.5 [overflow-wrap:anywhere]">{children}</div>
        {preview}
        {command && !preview && (
          <pre
            tabIndex={0}
            className="bg-paper ring-line mt-2.5 max-h-24 overflow-y-auto rounded-md px-3 py-2 font-mono text-[12px] leading-4.5 [overflow-wrap:anywhere] whitespace-pre-wrap ring-1 ring-inset"
          >
            {command}
          </pre>
        )}
      </div>
      <div className="flex shrink-0 flex-wrap items-center gap-2 px-4 pt-3 pb-3.5">{actions}</div>
    </section>
  );
}
