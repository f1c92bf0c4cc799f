/*
 * Draws the model picker as a drawer: models, connections that unfold in place, thinking levels
 * and the tokens used so far. One `useModelPicker` result feeds the trigger and the rows, and its
 * mode decides between a notice, grouped connections and a plain list. Models and thinking levels
 * are wrapped in `DrawerClose`, so choosing one also ends the visit, while unfolding a connection
 * or switching vision leaves the drawer open.
 */
import { THINKING_LEVELS } from '@velto/shared/config/models/thinking';
import { cn, DrawerClose, Spinner } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ConnectionIcon } from '../../ui/display/connection-icon.tsx';
import type { ModelProps } from '../composer/composer-props.ts';
import { DRAWER_ROW, PickerDrawer } from '../toolbar/PickerDrawer.tsx';
import { formatTokenCount } from './model-picker-helpers.ts';
import { ChoiceText, ConnectionUnavailable, ModelLogo, ModelTrigger, VisionToggle } from './picker-parts.tsx';
import { useModelPicker, type ModelPicker, type ModelRow } from './use-model-picker.ts';

const HEADING = 'text-faint px-3 pt-3 pb-1 text-xs font-medium';

/**
 * A row without `pick` is shown but disabled. The vision switch stands beside the button, not
 * inside it, so that using it neither picks the model nor closes the drawer.
 */
export function ModelRows({ rows }: { rows: ModelRow[] }) {
  return rows.map((row) => (
    <div key={row.id} className="flex items-center">
      <DrawerClose>
        <button
          type="button"
          disabled={!row.pick}
          aria-current={row.isCurrent}
          className={DRAWER_ROW}
          onClick={row.pick}
        >
          <ModelLogo provider={row.provider} />
          <ChoiceText {...row} />
        </button>
      </DrawerClose>
      {row.vision && <VisionToggle {...row.vision} />}
    </div>
  ));
}

function ConnectionSwitcher({ picker }: { picker: ModelPicker }) {
  const { t } = useTranslation();
  // One slug for all groups: unfolding a connection folds the one that was open, and a second
  // click on the same one clears the value.
  const [unfolded, setUnfolded] = useState<string>();
  // The current connection is found by object identity, so `groups` must hold the very object that
  // `picker.connection` refers to; an equal copy would not be marked.
  return picker.groups.map(([name, connections]) => (
    <section key={name}>
      <h3 className={HEADING}>{name}</h3>
      {connections.map((connection) => {
        // The rows of a connection are asked for only while it is unfolded.
        const isOpen = unfolded === connection.slug;
        return (
          <div key={connection.slug}>
            <button
              type="button"
              disabled={!connection.isAuthenticated}
              aria-expanded={isOpen}
              className={DRAWER_ROW}
              onClick={() => setUnfolded(isOpen ? undefined : connection.slug)}
            >
              <ConnectionIcon size={14} connection={connection} />
              <ChoiceText
                label={connection.name}
                description={!connection.isAuthenticated && t('settings.ai.notAuthenticated')}
                isCurrent={connection === picker.connection}
              />
              {connection.isAuthenticated && <ChevronRight className={cn('text-faint', isOpen && 'rotate-90')} />}
            </button>
            <div className="pl-6">{isOpen && <ModelRows rows={picker.rowsOf(connection)} />}</div>
          </div>
        );
      })}
    </section>
  ));
}

/**
 * The levels stay visible for a model that can't think, but all of them are disabled. If the
 * parent passes no level, "medium" is marked as current without being reported back.
 */
function ThinkingLevels(props: ModelProps & { canThink: boolean }) {
  const { thinkingLevel = 'medium', onThinkingLevelChange, canThink } = props;
  const { t } = useTranslation();
  return (
    <>
      <h3 className={HEADING}>{t('thinking.title')}</h3>
      {THINKING_LEVELS.map(({ id, nameKey, descriptionKey }) => (
        <DrawerClose key={id}>
          <button type="button" disabled={!canThink} className={DRAWER_ROW} onClick={() => onThinkingLevelChange?.(id)}>
            <ChoiceText label={t(nameKey)} description={t(descriptionKey)} isCurrent={id === thinkingLevel} />
          </button>
        </DrawerClose>
      ))}
    </>
  );
}

export function CompactModelSelector(props: ModelProps) {
  // The outer default covers an absent `contextStatus`, which would otherwise make the
  // destructuring throw. The count is then 0 and the context section is left out.
  const { onThinkingLevelChange, contextStatus: { inputTokens = 0, isCompacting } = {} } = props;
  const { t } = useTranslation();
  // Held here because leaving the notice about an unavailable connection has to close the drawer
  // from code.
  const [open, setOpen] = useState(false);
  const picker = useModelPicker(props);
  return (
    <PickerDrawer open={open} onOpenChange={setOpen} trigger={<ModelTrigger picker={picker} />} title={t('chat.model')}>
      {picker.mode === 'unavailable' ? (
        <ConnectionUnavailable onLeave={() => setOpen(false)} />
      ) : (
        <>
          {picker.mode === 'switcher' ? <ConnectionSwitcher picker={picker} /> : <ModelRows rows={picker.rows} />}
          {onThinkingLevelChange && <ThinkingLevels {...props} canThink={picker.canThink} />}
        </>
      )}
      {inputTokens > 0 && (
        <>
          <h3 className={HEADING}>{t('chat.modelPicker.contextSection')}</h3>
          <p className="text-muted flex items-center gap-2 px-3 pt-1">
            <span className="flex-1">{t('chat.context')}</span>
            {isCompacting && <Spinner />}
            {t('chat.tokensUsed', { displayCount: formatTokenCount(inputTokens) })}
          </p>
        </>
      )}
    </PickerDrawer>
  );
}
