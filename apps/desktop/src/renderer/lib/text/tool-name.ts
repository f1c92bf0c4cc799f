import { sourceToolName } from '@velto/core/tool-names';
import { i18n } from '@velto/shared/i18n/instance';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { sessionLabel } from '@velto/ui';

/** As the chat names the call: our own tools by their words, those of connectors by the names that these were given. */
export function nameRequestedTool({ toolName, source }: Pick<PermissionRequest, 'toolName' | 'source'>): string {
  const label = sessionLabel(toolName);
  if (label) return i18n.t(label);
  return source ? sourceToolName(toolName, source) : toolName;
}
