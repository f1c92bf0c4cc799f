import { IconButton, PopupMenu, StyledDropdownMenuItem } from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { dependencyCandidates, type GraphRow } from '../../../lib/step-graph.ts';
import { SelectButton } from './select-button.tsx';

interface DependencyPickerProps {
  /** With what the user has set. */
  row: GraphRow;
  /** Of all rows, with what their prompts refer to. */
  graph: readonly GraphRow[];
  titleOf: (uid: string) => string;
  /** Translation keys; `chip` takes a `title`. */
  texts: Record<'chip' | 'remove' | 'add' | 'none' | 'noCandidate', string>;
  onChange: (dependsOn: string[]) => void;
}

type Parts = DependencyPickerProps & { known: GraphRow };

/** Drawn only while the menu is open: it walks the graph once for every row. */
function Candidates({ row, known, graph, titleOf, texts, onChange }: Parts) {
  const { t } = useTranslation();
  const candidates = dependencyCandidates(graph, known);
  if (candidates.length === 0) return <StyledDropdownMenuItem disabled>{t(texts.noCandidate)}</StyledDropdownMenuItem>;
  return candidates.map(({ uid }) => (
    <StyledDropdownMenuItem key={uid} onClick={() => onChange([...row.dependsOn, uid])}>
      {titleOf(uid)}
    </StyledDropdownMenuItem>
  ));
}

/** The rows that this one waits for, and a menu of those that it could. What its prompt refers to can't be removed. */
export function DependencyPicker(props: DependencyPickerProps) {
  const { row, graph, titleOf, texts, onChange } = props;
  const { t } = useTranslation();
  const known = graph.find(({ uid }) => uid === row.uid) ?? row;
  return (
    <>
      {known.dependsOn.map((upstream) => (
        <span
          key={upstream}
          title={titleOf(upstream)}
          className="bg-fill-2 flex min-h-[26px] max-w-full items-center rounded-md px-2 text-sm has-[button]:pr-0"
        >
          <span className="truncate">{t(texts.chip, { title: titleOf(upstream) })}</span>
          {row.dependsOn.includes(upstream) && (
            <IconButton
              icon={<X />}
              label={t(texts.remove)}
              className="size-6 shrink-0 [&>svg]:size-3"
              onClick={() => onChange(row.dependsOn.filter((uid) => uid !== upstream))}
            />
          )}
        </span>
      ))}
      <PopupMenu
        trigger={
          <SelectButton size="sm" className="min-w-36">
            {t(known.dependsOn.length > 0 ? texts.add : texts.none)}
          </SelectButton>
        }
        align="start"
      >
        <Candidates {...props} known={known} />
      </PopupMenu>
    </>
  );
}
