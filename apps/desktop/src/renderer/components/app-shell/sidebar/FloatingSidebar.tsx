import { useRegisterDismissibleLayer } from '@velto/ui';
import { useMemo } from 'react';
import { LeftSidebar } from './LeftSidebar.tsx';

/** The sidebar of a window that has no room for it: above the list, until the user has gone somewhere. */
export function FloatingSidebar({ onClose }: { onClose: () => void }) {
  useRegisterDismissibleLayer(useMemo(() => ({ id: 'floating-sidebar', type: 'custom', close: onClose }), [onClose]));
  return (
    <>
      <div className="absolute inset-0 z-30 animate-[fade-in_180ms] bg-[rgb(0_0_0/0.16)]" onClick={onClose} />
      <div className="bg-background border-line absolute inset-y-0 z-30 w-64 border-r pt-2 shadow-lg transition-[translate] duration-200 ease-out starting:-translate-x-full">
        <LeftSidebar isFloating onNavigate={onClose} />
      </div>
    </>
  );
}
