/*
 * Renders the keyboard shortcuts as titled groups of label and key signs. Groups for registered
 * actions come first, read from the action registry on render; then come the fixed tables, and
 * last the chat input, whose keys depend on the send setting. All of them end up in the same
 * section component, which draws its rows inside a frame that the caller may replace. The fixed
 * tables hold translation keys until render, while action rows arrive there already translated.
 */
import type { SendMessageKey } from '@velto/shared/config/types';
import { cn } from '@velto/ui';
import type { ComponentType, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { actionsByCategory, type ActionId } from '../../actions/definitions.ts';
import { splitHotkey } from '../../actions/hotkeys.ts';
import { CANVAS_KEYS, CHAT_LIST_KEYS, FOLDER_KEYS, LIST_KEYS, TERMINAL_KEYS } from '../../actions/place-keys.ts';
import { useActionRegistry } from '../../actions/registry.tsx';
import { Kbd } from '../../components/ui/display/kbd.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { isMac } from '../../lib/platform.ts';

interface Shortcut {
  keys: string[];
  label: string;
}

/**
 * Used for the chat input's rows only; the other hotkeys go through splitHotkey.
 */
const MOD = isMac ? '⌘' : 'Ctrl';

/**
 * Holds translation keys rather than texts, because the fixed sections are built when the module
 * loads, before any component can supply a translator.
 */
interface KeySection {
  titleKey: string;
  /** A key's sign stands for itself unless it has a translation. */
  shortcuts: ReadonlyArray<[keys: string[], labelKey: string]>;
}

type KeyTable =
  | typeof LIST_KEYS
  | typeof CHAT_LIST_KEYS
  | typeof FOLDER_KEYS
  | typeof CANVAS_KEYS
  | typeof TERMINAL_KEYS;

/**
 * Alternatives are flattened into one row: an entry with two hotkeys gives a single list holding
 * the signs of the first, then those of the second.
 */
const rowsOf = (keys: KeyTable): KeySection['shortcuts'] =>
  Object.values(keys).map(({ hotkeys, labelKey }) => [hotkeys.flatMap((hotkey) => splitHotkey(hotkey)), labelKey]);

/** Keys that single components handle themselves: nobody can change them. */
const FIXED_SECTIONS: readonly KeySection[] = [
  { titleKey: 'shortcuts.listNavigation', shortcuts: rowsOf(LIST_KEYS) },
  {
    titleKey: 'shortcuts.sessionList',
    shortcuts: [
      ...rowsOf(CHAT_LIST_KEYS),
      [['shortcuts.rightClick'], 'shortcuts.openContextMenu'],
      [[isMac ? '⌥' : 'Alt', 'shortcuts.click'], 'shortcuts.addFilterExcluded'],
    ],
  },
  { titleKey: 'shortcuts.agentTree', shortcuts: rowsOf(FOLDER_KEYS) },
  { titleKey: 'shortcuts.canvasCards', shortcuts: rowsOf(CANVAS_KEYS) },
  { titleKey: 'sidebar.terminals', shortcuts: rowsOf(TERMINAL_KEYS) },
];

/**
 * Sending and breaking a line swap places. With 'enter', Enter sends and Shift+Enter breaks the
 * line; with any other value, the platform's modifier plus Enter sends and plain Enter breaks the
 * line.
 */
const chatInputSection = (sendKey: SendMessageKey): KeySection => ({
  titleKey: 'shortcuts.chatInput',
  shortcuts: [
    [sendKey === 'enter' ? ['Enter'] : [MOD, 'Enter'], 'shortcuts.sendMessage'],
    [sendKey === 'enter' ? ['Shift', 'Enter'] : ['Enter'], 'shortcuts.newLine'],
    [['Esc'], 'shortcuts.closeDialogBlur'],
  ],
});

export interface ShortcutsFrameProps {
  title: string;
  children: ReactNode;
}

type Frame = ComponentType<ShortcutsFrameProps>;

const PlainFrame: Frame = ({ title, children }) => (
  <section>
    <h3 className="text-faint mb-1.5 text-xs font-medium">{title}</h3>
    {children}
  </section>
);

/**
 * Rows are keyed by label and signs together, so two rows may share a label as long as their keys
 * differ.
 */
function Section({ title, shortcuts, Frame }: { title: string; shortcuts: Shortcut[]; Frame: Frame }) {
  return (
    <Frame title={title}>
      <dl className="divide-line divide-y">
        {shortcuts.map(({ label, keys }) => (
          <div key={label + keys.join('')} className="flex min-h-8 items-center justify-between gap-4">
            <dt>{label}</dt>
            <dd className="flex shrink-0 gap-1">
              {keys.map((key) => (
                <Kbd key={key}>{key}</Kbd>
              ))}
            </dd>
          </div>
        ))}
      </dl>
    </Frame>
  );
}

/** Every key that is in force, for the dialog and for pages. */
export function ShortcutsReference({ Frame = PlainFrame, className }: { Frame?: Frame; className?: string }) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const { sendMessageKey } = useAppShellContext();
  return (
    <div className={cn('flex flex-col gap-5', className)}>
      {[...actionsByCategory].map(([category, actions]) => {
        // An action without a hotkey in the registry yields an empty array and so no row, which is
        // why the emptiness check below must come after this step.
        const shortcuts = actions.flatMap(({ id }) => {
          const hotkey = registry.getHotkey(id as ActionId);
          return hotkey ? [{ label: t(`shortcuts.action.${id}`), keys: splitHotkey(hotkey, isMac) }] : [];
        });
        // A category whose actions all lack a hotkey gets no heading either.
        return (
          shortcuts.length > 0 && (
            <Section Frame={Frame} key={category} title={t(`shortcuts.category.${category}`)} shortcuts={shortcuts} />
          )
        );
      })}
      {[...FIXED_SECTIONS, chatInputSection(sendMessageKey)].map(({ titleKey, shortcuts }) => (
        <Section
          key={titleKey}
          Frame={Frame}
          title={t(titleKey)}
          shortcuts={shortcuts.map(([keys, labelKey]) => ({ keys: keys.map((key) => t(key)), label: t(labelKey) }))}
        />
      ))}
    </div>
  );
}
