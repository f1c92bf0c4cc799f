/*
 * A text input for regular expressions that suggests ready-made ones. For the given event it pairs
 * names the user knows with anchored patterns on the ids behind them and offers them through a
 * native datalist, so free typing stays possible.
 */
import { flattenLabels } from '@velto/shared/labels/tree';
import { VALUE_SEPARATOR } from '@velto/shared/labels/values';
import { PERMISSION_MODES } from '@velto/shared/tasks/spec';
import { useAtomValue } from 'jotai';
import { useId, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { labelsAtom, statusesAtom } from '../../atoms/entities/workspace-entities.ts';
import { MODE_KEYS } from '../chat-input/index.ts';
import { useStatusLabel } from '../entities/statuses/session-status.tsx';
import { VERBATIM } from '../ui/field.tsx';
import { Input } from '../ui/input.tsx';

interface Choice {
  name: string;
  pattern: string;
}

/**
 * All hooks run before the first branch, since the event can change between renders and the order
 * of hooks must not.
 */
function useChoices(event: string): Choice[] {
  const { t } = useTranslation();
  const statusLabel = useStatusLabel();
  const labels = useAtomValue(labelsAtom);
  const statuses = useAtomValue(statusesAtom);
  if (event === 'SessionStatusChange') {
    // The anchors make the pattern fit this id alone; without them, an id such as "done" would
    // also fit "not-done".
    return statuses.map((status) => ({ name: statusLabel(status), pattern: `^${status.id}$` }));
  }
  if (event === 'PermissionModeChange') {
    return PERMISSION_MODES.map((mode) => ({ name: t(MODE_KEYS[mode].name), pattern: `^${mode}$` }));
  }
  if (event === 'FlagChange') return [{ name: t('sidebar.flagged'), pattern: '^true$' }];
  // Every other event gets the labels. One that carries a value may be followed by the separator
  // and that value, so its pattern accepts either the separator or the end after the id.
  return flattenLabels(labels).map(({ id, name, valueType }) => ({
    name,
    pattern: valueType ? `^${id}(${VALUE_SEPARATOR}|$)` : `^${id}$`,
  }));
}

/** Patterns are tried on ids, which no screen shows: "Needs Review" would never fit. So the names are there to choose. */
export function PatternInput({ event, ...props }: { event: string } & ComponentProps<typeof Input>) {
  // Several of these inputs can be on one page, so each needs a list id of its own.
  const listId = useId();
  // The order of the spreads matters: the caller's props can override the verbatim defaults, but
  // not the font or the list.
  return (
    <>
      <Input {...VERBATIM} {...props} className="font-mono" list={listId} />
      <datalist id={listId}>
        {useChoices(event).map(({ name, pattern }) => (
          <option key={pattern} value={pattern} label={name} />
        ))}
      </datalist>
    </>
  );
}
