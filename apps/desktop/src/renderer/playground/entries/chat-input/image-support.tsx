/*
 * Registers two playground entries about image support: the warning banner for a text-only model,
 * and a row of the model picker with its image toggle. The banner demo owns its state and swaps
 * the banner for a line of text once enabled. The picker row owns none: it draws what its props
 * say, and a press on the toggle travels through `onToggle` to the entry's event, which returns
 * the new `visionOn`.
 */
import { Drawer } from '@velto/ui';
import { useState } from 'react';
import { ModelRows } from '../../../components/chat-input/models/CompactModelSelector.tsx';
import { ImageSupportWarningBanner } from '../../../components/chat-input/models/ImageSupportWarningBanner.tsx';
import { entry } from '../../registry/entry.ts';

function BannerDemo({ modelName }: { modelName: string }) {
  // Goes from false to true and has no way back here. A fresh mount brings the banner back; a new
  // `modelName` alone does not.
  const [isEnabled, setEnabled] = useState(false);
  return (
    <div className="ring-line w-full max-w-160 overflow-hidden rounded-xl shadow-sm ring-1">
      {!isEnabled && <ImageSupportWarningBanner modelName={modelName} onEnable={() => setEnabled(true)} />}
      <p className="text-faint p-4">
        {isEnabled
          ? 'Image support enabled — banner dismissed.'
          : 'Imagine the chat input here. Banner sits above any staged attachments.'}
      </p>
    </div>
  );
}

interface PickerRowProps {
  modelName: string;
  isSelected: boolean;
  showVisionToggle: boolean;
  visionOn: boolean;
  onToggle: () => void;
}

/**
 * Draws a list of one, with the model name as both id and label. `pick` does nothing, so
 * `isSelected` changes through the props alone.
 */
function PickerRow({ modelName, isSelected, showVisionToggle, visionOn, onToggle }: PickerRowProps) {
  // Undefined means no toggle, which differs from a toggle that is off. With `showVisionToggle`
  // true and `visionOn` false the row gets `{ isOn: false, toggle }`; with `showVisionToggle`
  // false the value of `visionOn` no longer matters.
  const vision = showVisionToggle ? { isOn: visionOn, toggle: onToggle } : undefined;
  return (
    <Drawer>
      <div className="ring-line w-65 rounded-lg p-1 ring-1">
        <ModelRows rows={[{ id: modelName, label: modelName, isCurrent: isSelected, vision, pick: () => undefined }]} />
      </div>
    </Drawer>
  );
}

/**
 * The `onToggle` event works out the next props from the current ones: a press at `visionOn:
 * false` gives true, and the next press gives false again.
 */
export const entries = [
  entry(BannerDemo, {
    id: 'image-support-banner',
    name: 'Image Support — Pre-flight Banner',
    category: 'Chat Inputs',
    description:
      'Inline warning rendered above the chat input when the user has staged images on a custom-endpoint model that is configured as text-only. One-click action toggles the per-model supportsImages override.',
    controls: { modelName: 'qwen3-coder' },
    variants: { Default: {}, 'Long model name': { modelName: 'minimax-text-01-very-long-id-no-images-here' } },
    notes: {
      modelName: 'Display name of the active text-only model',
      Default: 'Generic text-only custom-endpoint model with images staged',
      'Long model name': 'Verifies wrapping behaviour for long names',
    },
  }),
  entry(PickerRow, {
    id: 'image-support-picker-row',
    name: 'Image Support — Picker Row',
    category: 'Chat Inputs',
    description:
      'A single chat-input model picker row with the per-model image-support toggle. The icon is gated to pi_compat connections — built-in providers (anthropic / pi) hide it because their catalogs are SDK-owned.',
    controls: { modelName: 'qwen3-coder', isSelected: false, showVisionToggle: true, visionOn: false },
    events: { onToggle: ({ visionOn }) => ({ visionOn: !visionOn }) },
    variants: {
      'pi_compat — text-only (default)': {},
      'pi_compat — vision-on': { modelName: 'minimax-vision', visionOn: true },
      'pi_compat — selected, vision-on': { modelName: 'minimax-vision', visionOn: true, isSelected: true },
      'Built-in provider (no toggle)': { modelName: 'claude-haiku-4-5', isSelected: true, showVisionToggle: false },
    },
    notes: {
      showVisionToggle: 'true for pi_compat (custom endpoints), false for built-in providers',
      visionOn: 'Per-model supportsImages override resolution',
      'pi_compat — text-only (default)': 'Toggle visible, dim icon — image support disabled',
      'pi_compat — vision-on': 'Toggle visible, bright icon — per-model override true',
      'pi_compat — selected, vision-on': 'Both Check and bright icon visible',
      'Built-in provider (no toggle)': 'Anthropic or pi — no toggle rendered',
    },
  }),
];
