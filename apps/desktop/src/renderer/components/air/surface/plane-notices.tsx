/*
 * Draws what stands on the plane in place of cards: a spinner while loading, a failure with a
 * retry, or an invitation to start. The failure gets its message and its retry from the parent,
 * whereas the invitation reads the plane itself and is gone as soon as there is a card. Its button
 * depends on the model connections: with one it makes a chat, without one it opens the connection
 * wizard.
 */
import { Spinner } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { MessageSquarePlus, Plug, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { connectionWizardAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { Button } from '../../ui/button.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '../../ui/display/empty.tsx';
import { usePlaneCommands } from '../plane/plane-commands.ts';
import { usePlaneValue } from '../plane/plane-state.ts';

/**
 * Fades in after 0.3s, and the backwards fill keeps it invisible until then, so that a quick load
 * shows no spinner.
 */
export const LoadingPlane = () => (
  <div
    data-awaits-composer
    className="text-faint absolute inset-0 grid animate-[fade-in_0.2s_0.3s_backwards] place-items-center"
  >
    <Spinner />
  </div>
);

export function LoadFailure({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <Empty role="alert" className="absolute inset-0">
      <EmptyHeader>
        <EmptyMedia variant="icon">
          <TriangleAlert />
        </EmptyMedia>
        <EmptyTitle>{t('air.toastLoadFailed')}</EmptyTitle>
        <EmptyDescription>{message}</EmptyDescription>
      </EmptyHeader>
      <Button onClick={onRetry}>{t('common.retry')}</Button>
    </Empty>
  );
}

/**
 * Sketch counts on the size of 104 by 72: the first card stands at 1, 47, so the middle of its
 * right edge is 105, 83, where the dot sits and both curves start.
 */
function SketchCard({ x, y }: { x: number; y: number }) {
  return (
    <g transform={`translate(${x} ${y})`}>
      <rect width="104" height="72" rx="10" className="fill-paper stroke-line-strong" />
      <rect x="48" y="11" width="45" height="12" rx="6" className="fill-accent/30" />
      <path d="M14 37h72M14 47h60M14 57h38" strokeWidth="4" strokeLinecap="round" className="stroke-fill-3" />
    </g>
  );
}

/** One chat that feeds two. */
const Sketch = () => (
  <svg aria-hidden viewBox="0 0 282 166" className="w-72 max-w-full">
    <path
      d="M105 83c36 0 36-46 72-46M105 83c36 0 36 46 72 46"
      fill="none"
      strokeWidth="1.5"
      className="stroke-accent/70"
    />
    <SketchCard x={1} y={47} />
    <SketchCard x={177} y={1} />
    <SketchCard x={177} y={93} />
    <circle cx="105" cy="83" r="4.5" strokeWidth="2" className="fill-paper stroke-accent" />
  </svg>
);

export function EmptyPlane() {
  const { t } = useTranslation();
  const plane = usePlaneCommands();
  const hasModel = useAppShellContext().llmConnections.length > 0;
  const openWizard = useSetAtom(connectionWizardAtom);
  // Stays below the other hooks, since React needs them called in the same order on every render.
  if (usePlaneValue((state) => state.cards).length > 0) return null;
  // Clicks pass through the notice to what lies under it; the button alone takes them back.
  return (
    <Empty className="pointer-events-none absolute inset-0 animate-[rise-in_0.3s] gap-5">
      <Sketch />
      <EmptyHeader className="max-w-110 gap-2">
        <h1 className="text-xl font-semibold">{t('air.empty.title')}</h1>
        <EmptyDescription className="text-md">
          {t(hasModel ? 'air.empty.hint' : 'air.empty.needsModel')}
        </EmptyDescription>
      </EmptyHeader>
      <Button
        size="lg"
        className="pointer-events-auto"
        onClick={() => (hasModel ? plane.createAt(undefined, 'chat') : openWizard({ kind: 'add' }))}
      >
        {hasModel ? <MessageSquarePlus /> : <Plug />}
        {t(hasModel ? 'menu.newChat' : 'air.empty.connect')}
      </Button>
    </Empty>
  );
}
