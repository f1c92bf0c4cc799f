import { entries as automations } from '../entries/automations.tsx';
import { entries as board } from '../entries/board/board.tsx';
import { entries as browser } from '../entries/browser/browser.tsx';
import { entries as composer } from '../entries/chat-input/composer.tsx';
import { entries as editPopover } from '../entries/chat-input/edit-popover.tsx';
import { entries as imageSupport } from '../entries/chat-input/image-support.tsx';
import { entries as labelBadges } from '../entries/chat-input/label-badges.tsx';
import { entries as slashCommands } from '../entries/chat-input/slash-commands.tsx';
import { entries as mentions } from '../entries/chat-input/standalone.tsx';
import { entries as messages } from '../entries/chat/messages.tsx';
import { entries as turnCards } from '../entries/chat/turn-cards.tsx';
import { entries as basicControls } from '../entries/controls/basics.tsx';
import { entries as forms } from '../entries/controls/forms.tsx';
import { entries as tables } from '../entries/controls/lists.tsx';
import { entries as pickers } from '../entries/controls/pickers.tsx';
import { entries as popups } from '../entries/controls/popups.tsx';
import { entries as island } from '../entries/island/island.tsx';
import { entries as chatRows } from '../entries/lists/chat-rows.tsx';
import { entries as entityLists } from '../entries/lists/entity-lists.tsx';
import { entries as projectColors } from '../entries/lists/project-colors.tsx';
import { entries as markdown } from '../entries/markdown.tsx';
import { entries as messagingDialogs } from '../entries/messaging/dialogs.tsx';
import { entries as messagingSettings } from '../entries/messaging/settings-page.tsx';
import { entries as overlays } from '../entries/overlays.tsx';
import { entries as planner } from '../entries/planner/planner.tsx';
import { entries as credentials } from '../entries/setup/credentials.tsx';
import { entries as onboarding } from '../entries/setup/onboarding.tsx';
import { entries as settings } from '../entries/setup/settings.tsx';
import { entries as shadows } from '../entries/shadows.tsx';
import { entries as banners } from '../entries/shell/banners.tsx';
import { entries as icons } from '../entries/shell/icons.tsx';
import { entries as mobile } from '../entries/shell/mobile.tsx';
import { entries as toasts } from '../entries/toasts.tsx';
import { CATEGORIES, type CategoryGroup, type ComponentEntry } from './types.ts';

export type * from './types.ts';

/** Within a category the sidebar keeps this order. */
export const componentRegistry: ComponentEntry[] = [
  ...basicControls,
  ...pickers,
  ...popups,
  ...forms,
  ...tables,
  ...mobile,
  ...credentials,
  ...onboarding,
  ...composer,
  ...turnCards,
  ...overlays,
  ...messages,
  ...toasts,
  ...slashCommands,
  ...markdown,
  ...icons,
  ...chatRows,
  ...board,
  ...projectColors,
  ...editPopover,
  ...automations,
  ...entityLists,
  ...browser,
  ...planner,
  ...shadows,
  ...banners,
  ...island,
  ...messagingSettings,
  ...messagingDialogs,
  ...imageSupport,
  ...labelBadges,
  ...mentions,
  ...settings,
];

export const getComponentById = (id: string | null | undefined) => componentRegistry.find((entry) => entry.id === id);

export const getCategories = (): CategoryGroup[] =>
  CATEGORIES.map((name) => ({
    name,
    components: componentRegistry.filter(({ category }) => category === name),
  })).filter(({ components }) => components.length > 0);
