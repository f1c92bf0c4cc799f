import { offerFocus } from '@velto/ui/focus';
import { useId, useLayoutEffect, useRef } from 'react';
import { AdminApprovalRequest } from './AdminApprovalRequest.tsx';
import { CredentialRequest } from './CredentialRequest.tsx';
import { PermissionRequest } from './PermissionRequest.tsx';
import { RequestIdContext } from './RequestCard.tsx';
import type { StructuredInputState, StructuredResponse } from './structured-input.ts';

interface StructuredInputProps {
  state: StructuredInputState;
  takesFocus: boolean;
  onResponse: (response: StructuredResponse) => void;
}

function Card({ state, onResponse }: Omit<StructuredInputProps, 'takesFocus'>) {
  switch (state.type) {
    case 'permission':
      return <PermissionRequest request={state.data} changes={state.changes} onResponse={onResponse} />;
    case 'admin_approval':
      return <AdminApprovalRequest data={state.data} onResponse={onResponse} />;
    case 'credential':
      return <CredentialRequest request={state.data} onResponse={onResponse} />;
  }
}

export function StructuredInput({ takesFocus, ...props }: StructuredInputProps) {
  const card = useRef<HTMLElement>(null);
  const id = useId();
  // Before the next key: the composer is already hidden, and takes none.
  useLayoutEffect(() => {
    // The card and not a button or a field: a key that was meant for the text must neither answer nor become a secret.
    if (takesFocus) offerFocus(card.current);
  }, [takesFocus]);
  return (
    <section
      ref={card}
      tabIndex={-1}
      data-asks
      aria-labelledby={id}
      aria-describedby={props.state.type === 'permission' ? `${id}-text` : undefined}
      className="flex min-h-0 flex-col outline-none"
    >
      <RequestIdContext value={id}>
        <Card {...props} />
      </RequestIdContext>
    </section>
  );
}
