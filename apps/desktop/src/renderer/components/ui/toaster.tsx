import { Toast } from '@base-ui/react/toast';
import { cn, IconButton, Spinner } from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { reveal } from '../../lib/text/reveal.ts';

type ToastType = 'plain' | 'success' | 'error' | 'warning' | 'info' | 'loading';

interface ToastAction {
  label: string;
  onClick: () => void;
}

interface ToastOptions {
  /** A second toast with the same id takes the place of the first. */
  id?: string;
  description?: string;
  /** In milliseconds; 0 for one that stays until the user closes it. */
  duration?: number;
  /** However it ends, also when its time is over. */
  onClose?: () => void;
  /** Only when the user sends it away, by its button or a swipe. */
  onDismiss?: () => void;
  /** Closes the toast: an "Undo" must not be there to press again. */
  action?: ToastAction;
  /** Stands beside `action`, and leaves the toast open. */
  secondAction?: ToastAction;
}

const manager = Toast.createToastManager();

/** No toast shows more, and laying out all that a server answers could stall the window. */
const MOST_CHARACTERS = 1000;
const drawable = (text: string): string => reveal(text.slice(0, MOST_CHARACTERS));

/** The toast that a pointer has let go of this very moment; if it closes now, it was swiped away. */
let releasedId: string | undefined;

const isOnButton = ({ target }: React.MouseEvent): boolean => (target as Element).closest('button') !== null;

function noteRelease(id: string, event: React.PointerEvent): void {
  if (isOnButton(event)) return;
  releasedId = id;
  setTimeout(() => (releasedId = undefined));
}

function show(type: ToastType, title: string, options: ToastOptions = {}): string {
  const { duration = type === 'loading' ? 0 : 5000, description, action, secondAction, onClose, onDismiss } = options;
  const act = () => {
    manager.close(id);
    action?.onClick();
  };
  const id: string = manager.add({
    id: options.id,
    title: drawable(title),
    description: description && drawable(description),
    type,
    timeout: duration,
    data: { onDismiss, secondAction },
    actionProps: action && { children: action.label, onClick: act },
    onClose: () => {
      if (releasedId === id) onDismiss?.();
      onClose?.();
    },
  });
  return id;
}

const shower = (type: ToastType) => (title: string, options?: ToastOptions) => show(type, title, options);

/** Short messages of the window; any code may call it. Each call answers the toast's id. */
export const toast = Object.assign(shower('plain'), {
  success: shower('success'),
  error: shower('error'),
  warning: shower('warning'),
  info: shower('info'),
  /** Stays until another takes its id, or it is dismissed. */
  loading: shower('loading'),
  /** Without an id, all of them. */
  dismiss: (id?: string) => manager.close(id),
});

const TINTS: Record<string, string> = {
  error: 'text-destructive-ink',
  warning: 'text-info-ink',
  success: 'text-success-ink',
};

const ACTION = 'bg-fill-2 hover:bg-fill-3 h-6 rounded-sm px-2 text-sm font-medium';

interface ToasterProps {
  /** On the canvas toasts are quieter, and stand beside the toolbar, where no card is shown to be used. */
  onCanvas?: boolean;
}

function ToastList({ onCanvas }: ToasterProps) {
  const { t } = useTranslation();
  const { toasts } = Toast.useToastManager<Pick<ToastOptions, 'onDismiss' | 'secondAction'>>();
  return toasts.map((item) => (
    <Toast.Root
      key={item.id}
      toast={item}
      data-slot="toast"
      swipeDirection="right"
      onPointerUpCapture={(event) => noteRelease(item.id, event)}
      // A toast comes unasked: what is being typed goes on in its field once the toast is closed.
      onMouseDown={(event) => isOnButton(event) && event.preventDefault()}
      className={cn(
        'group bg-popover ring-line-strong pointer-events-auto relative flex w-full gap-2 rounded-lg pr-9 pl-3.5 shadow-lg ring-1',
        onCanvas ? 'min-h-10 items-center py-1.5' : 'flex-col items-start py-2.5',
        'translate-x-(--toast-swipe-movement-x) data-limited:hidden',
        'transition-[opacity,transform] duration-200 ease-out data-[ending-style]:opacity-0 data-[starting-style]:translate-y-[-6px] data-[starting-style]:opacity-0',
      )}
    >
      <Toast.Content className="w-full [overflow-wrap:anywhere]">
        <div className="flex items-center gap-2">
          {item.type === 'loading' && <Spinner className="text-faint shrink-0" />}
          <Toast.Title className={cn('line-clamp-6 font-medium', onCanvas ? 'text-sm' : TINTS[item.type ?? ''])} />
        </div>
        <Toast.Description className="text-muted mt-0.5 line-clamp-6 text-sm whitespace-pre-line" />
      </Toast.Content>
      {item.actionProps && (
        <div className={cn('no-hasty-clicks flex shrink-0 gap-1.5', !onCanvas && 'mb-0.5')}>
          <Toast.Action className={ACTION} />
          {item.data?.secondAction && (
            <button type="button" className={ACTION} onClick={item.data.secondAction.onClick}>
              {item.data.secondAction.label}
            </button>
          )}
        </div>
      )}
      <Toast.Close
        onClick={() => item.data?.onDismiss?.()}
        render={<IconButton icon={<X />} label={t('common.close')} tooltip={false} />}
        className="absolute top-2 right-1.5 size-6 pointer-coarse:top-0.5 pointer-coarse:right-0.5 [&>svg]:size-3.5"
      />
    </Toast.Root>
  ));
}

/** An open panel ends with its own field at the lower right. A narrow window has no room beside the toolbar. */
const ON_CANVAS = cn(
  'right-3 bottom-16 w-[400px] flex-col-reverse xl:bottom-3',
  'xl:[body:has([data-air-panel])_&]:right-auto xl:[body:has([data-air-panel])_&]:left-[132px] xl:[body:has([data-air-panel])_&]:w-[304px]',
);

export function Toaster({ onCanvas }: ToasterProps) {
  const { t } = useTranslation();
  return (
    <Toast.Provider toastManager={manager} limit={onCanvas ? 2 : 5}>
      <Toast.Portal>
        <Toast.Viewport
          aria-label={t('common.notifications')}
          className={cn(
            'pointer-events-none fixed z-[500] flex max-w-[calc(100%-24px)] gap-2',
            onCanvas ? ON_CANVAS : 'top-[calc(var(--topbar-height)+54px)] right-3 w-[356px] flex-col',
          )}
        >
          <ToastList onCanvas={onCanvas} />
        </Toast.Viewport>
      </Toast.Portal>
    </Toast.Provider>
  );
}
