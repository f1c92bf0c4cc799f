/*
 * Supplies the controls around a list of files: a menu to narrow it by origin, a search field and
 * a placeholder for when nothing is listed. The filtering itself is left to the parent, which
 * passes the current values in and learns of a choice through callbacks. A change shows only once
 * the parent hands the new value back.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { type Align, MenuChoices, PopupMenu, type TriggerElement } from '@velto/ui';
import { Files, Images, SearchX } from 'lucide-react';
import { useRef, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../../actions/registry.tsx';
import { isInReach } from '../../../lib/focus/overlays.ts';
import type { OriginFilter } from '../../../lib/workspace-files.ts';
import { ListSearchField } from '../../entities/ListSearchField.tsx';
import { ListPlaceholder } from '../../panel/list-parts.tsx';

export type FilesKind = 'files' | 'media';

interface ChoiceProps<Value extends string> {
  value: Value;
  onChange: (value: Value) => void;
  align?: Align;
  children: TriggerElement;
}

/**
 * The choices stand in the order in which the labels were written. Object.entries widens the keys
 * to string, and the cast gives them back their type, which holds as long as labels has no keys
 * beyond Value.
 */
export function ChoiceMenu<Value extends string>({
  labels,
  value,
  onChange,
  align = 'start',
  children,
}: ChoiceProps<Value> & { labels: Record<Value, string> }) {
  return (
    <PopupMenu trigger={children} align={align}>
      <MenuChoices
        value={value}
        choices={Object.entries<string>(labels).map(([choice, label]) => ({ value: choice as Value, label }))}
        onChange={onChange}
      />
    </PopupMenu>
  );
}

export function OriginMenu({ files, ...menu }: ChoiceProps<OriginFilter> & { files: readonly WorkspaceFile[] }) {
  const { t } = useTranslation();
  // Whatever isn't an upload counts as generated, so the two numbers add up to the total: 10 files
  // with 3 uploads show 10, 3 and 7. The files must therefore be those from before the origin
  // filter, or the counts would shrink with the choice.
  const uploads = files.filter(({ origin }) => origin === 'upload').length;
  const labels = {
    all: `${t('files.filterAll')} (${files.length})`,
    upload: `${t('files.originUploaded')} (${uploads})`,
    generated: `${t('files.originGenerated')} (${files.length - uploads})`,
  };
  return <ChoiceMenu align="end" labels={labels} {...menu} />;
}

/**
 * Clearing resets nothing in here: it reports an empty text through onChange, and the field
 * empties when that comes back as its value.
 */
export function FileSearch({
  kind,
  ...field
}: { kind: FilesKind; onChange: (text: string) => void } & Pick<
  ComponentProps<typeof ListSearchField>,
  'value' | 'trailing'
>) {
  const { t } = useTranslation();
  const placeholder = t(kind === 'media' ? 'media.searchPlaceholder' : 'files.searchPlaceholder');
  const input = useRef<HTMLInputElement>(null);
  // Selects the text that is already there, so that typing replaces it. The check runs against the
  // live element, and so the action is off while isInReach turns the field down.
  useAction('app.search', () => input.current?.select(), {
    enabled: () => isInReach(input.current),
  });
  return (
    <ListSearchField
      {...field}
      ref={input}
      placeholder={placeholder}
      closeLabel={t('common.clear')}
      onClose={() => field.onChange('')}
    />
  );
}

interface NoFilesProps {
  kind: FilesKind;
  load: ComponentProps<typeof ListPlaceholder>['load'];
  /** There are files, but none passes. */
  isFiltered: boolean;
  onClear: () => void;
}

/**
 * Holds translation keys instead of texts, since t is at hand only during rendering.
 */
const EMPTY = {
  files: { icon: <Files />, titleKey: 'files.emptyTitle', textKey: 'files.emptyDescription' },
  media: { icon: <Images />, titleKey: 'media.emptyTitle', textKey: 'media.emptyDescription' },
  filtered: { icon: <SearchX />, titleKey: 'files.noMatches', textKey: 'files.noMatchesDescription' },
};

export function NoFiles({ kind, load, isFiltered, onClear }: NoFilesProps) {
  const { t } = useTranslation();
  // The filter outranks the kind: when files exist but none passes, the text speaks of missing
  // matches, and only then does the placeholder get onClear as its action.
  const { icon, titleKey, textKey } = EMPTY[isFiltered ? 'filtered' : kind];
  return (
    <ListPlaceholder
      load={load}
      icon={icon}
      title={t(titleKey)}
      description={t(textKey)}
      addLabel={t('catalog.browser.clearFilters')}
      onAdd={isFiltered ? onClear : undefined}
    />
  );
}
