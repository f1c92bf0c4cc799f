import { AdminApprovalRequest } from './AdminApprovalRequest.tsx';
import { CredentialRequest } from './CredentialRequest.tsx';
import { PermissionRequest } from './PermissionRequest.tsx';
import type { StructuredInputState, StructuredResponse } from './structured-input.ts';

interface StructuredInputProps {
  state: StructuredInputState;
  takesFocus: boolean;
  onResponse: (response: StructuredResponse) => void;
}

export function StructuredInput({ state, takesFocus, onResponse }: StructuredInputProps) {
  switch (state.type) {
    case 'permission':
      return (
        <PermissionRequest
          request={state.data}
          changes={state.changes}
          takesFocus={takesFocus}
          onResponse={onResponse}
        />
      );
    case 'admin_approval':
      return <AdminApprovalRequest data={state.data} onResponse={onResponse} />;
    case 'credential':
      return <CredentialRequest request={state.data} onResponse={onResponse} />;
  }
}
