import { Toast } from '@base-ui/react/toast';
import { cn, IconButton } from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';

type ToastType = 'plain' | 'success' | 'error' | 'warning';

interface ToastOptions {
  /** A second toast with the same id takes the place of the first. */
  id?: string;
  description?: string;
  /** In milliseconds; 0 for one that stays until the user closes it. */
  duration?: number;
  onClose?: () => void;
  action?: { label: string; onClick: () => void };
}

const manager = Toast.createToastManager();

function show(type: ToastType, title: string, { duration = 5000, action, ...options }: ToastOptions = {}): void {
  manager.add({
    ...options,
    title,
    type,
    timeout: duration,
    ...(action && { actionProps: { children: action.label, onClick: action.onClick } }),
  });
}

/** Short messages of the window; any code may call it. */
export const toast = Object.assign((title: string, options?: ToastOptions) => show('plain', title, options), {
  success: (title: string, options?: ToastOptions) => show('success', title, options),
  error: (title: string, options?: ToastOptions) => show('error', title, options),
  warning: (title: string, options?: ToastOptions) => show('warning', title, options),
});

const TINTS: Record<string, string> = {
  error: 'text-destructive-ink',
  warning: 'text-info-ink',
  success: 'text-success-ink',
};

function ToastList() {
  const { t } = useTranslation();
  const { toasts } = Toast.useToastManager();
  return toasts.map((item) => (
    <Toast.Root
      key={item.id}
      toast={item}
      swipeDirection="right"
      className={cn(
        'group bg-popover ring-line-strong pointer-events-auto relative flex w-full flex-col items-start gap-2 rounded-lg py-2.5 pr-9 pl-3.5 shadow-lg ring-1',
        'transition-[opacity,transform] duration-200 ease-out data-[ending-style]:opacity-0 data-[starting-style]:translate-y-[-6px] data-[starting-style]:opacity-0',
      )}
    >
      <Toast.Content className="w-full [overflow-wrap:anywhere]">
        <Toast.Title className={cn('font-medium', TINTS[item.type ?? ''])} />
        <Toast.Description className="text-muted mt-0.5 line-clamp-6 text-sm whitespace-pre-line" />
      </Toast.Content>
      {item.actionProps && (
        <Toast.Action className="bg-fill-2 hover:bg-fill-3 mb-0.5 h-6 rounded-sm px-2 text-sm font-medium" />
      )}
      <Toast.Close
        render={<IconButton label={t('common.close')} tooltip={false} />}
        className="absolute top-2 right-1.5 size-6 [&>svg]:size-3.5"
      >
        <X />
      </Toast.Close>
    </Toast.Root>
  ));
}

export function Toaster() {
  return (
    <Toast.Provider toastManager={manager}>
      <Toast.Portal>
        <Toast.Viewport className="pointer-events-none fixed top-[calc(var(--topbar-height)+8px)] right-3 z-[500] flex w-[356px] max-w-[calc(100vw-24px)] flex-col gap-2">
          <ToastList />
        </Toast.Viewport>
      </Toast.Portal>
    </Toast.Provider>
  );
}
